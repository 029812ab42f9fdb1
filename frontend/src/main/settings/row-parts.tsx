import { t } from "@lingui/core/macro";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import type { ReactNode } from "react";
import styled from "styled-components";
import { IconButton } from "../../components/button/icon-button.tsx";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../components/menu/browser-dropdown-menu.tsx";
import { CardIcon } from "../../components/page/card.ts";

/** Stands before the texts of a `SettingRow`. */
export const RowIcon = styled(CardIcon)`
  margin: 0;
`;

/** What can be done with the thing of a row. */
export function RowMenu({ name, children }: { name: string; children: ReactNode }) {
  return (
    <BrowserDropdownMenu align="end" width={190}>
      <BrowserDropdownMenuTrigger>
        <IconButton $variant="plain" aria-label={t`Options for ${name}`}>
          <DotsThreeIcon size={18} weight="bold" />
        </IconButton>
      </BrowserDropdownMenuTrigger>
      <BrowserDropdownMenuContent>{children}</BrowserDropdownMenuContent>
    </BrowserDropdownMenu>
  );
}
