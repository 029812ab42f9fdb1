import { t } from "@lingui/core/macro";
import type { ReactNode } from "react";
import styled from "styled-components";
import { OptionsMenu } from "../../components/menu/options-menu.tsx";
import { CardIcon } from "../../components/page/card.ts";

/** Stands before the texts of a `SettingRow`. */
export const RowIcon = styled(CardIcon)`
  margin: 0;
`;

/** What can be done with the thing of a row. */
export function RowMenu({ name, children }: { name: string; children: ReactNode }) {
  return (
    <OptionsMenu $variant="plain" label={t`Options for ${name}`} width={190}>
      {children}
    </OptionsMenu>
  );
}
