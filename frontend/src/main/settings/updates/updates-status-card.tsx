/*
 * Shows the state of the program's updates in one row: a title coloured by its tone, the version
 * and up to two buttons. The decisions are made by updateStatusOf, which turns the store into
 * texts, a tone and an optional action. The component only lays these out and runs the action when
 * it is pressed.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import {
  type UpdateStatus,
  updateStatusOf,
} from "#shared/runtime/computers/updates/update-status.ts";
import type { UpdatesStore } from "#shared/runtime/computers/updates/updates-store.ts";
import { Button } from "../../../components/button/button.tsx";
import { Card } from "../../../components/page/card.ts";
import { ListRowSubtitle, ListRowText, ListRowTitle } from "../../../components/page/list-row.tsx";
import { Tooltip } from "../../../components/tooltip/tooltip.tsx";
import { runtime } from "../../../runtime.ts";
import { SettingRow } from "../section.tsx";

/** An error can be a sentence, and names where help is. */
const Title = styled(ListRowTitle)`
  white-space: normal;
  overflow-wrap: anywhere;
  user-select: text;
`;

/**
 * Only as wide as its text, so that the tooltip belongs to the version itself and not to the empty
 * space after it.
 */
const Version = styled(ListRowSubtitle)`
  width: fit-content;
`;

/**
 * The type demands an entry for each tone, so a new one doesn't compile until it has a colour
 * here. Undefined sets no inline colour, and the title keeps the one from its styles.
 */
const colors: Record<UpdateStatus["tone"], string | undefined> = {
  neutral: undefined,
  info: "var(--blue)",
  success: "var(--success)",
  danger: "var(--error)",
};

interface UpdatesStatusCardProps {
  /**
   * When left out, the store of the runtime is used.
   */
  updates?: UpdatesStore;
}

/** Whether this is the newest version of the program, and the next step to that. */
export const UpdatesStatusCard = observer(function UpdatesStatusCard({
  updates = runtime.updates,
}: UpdatesStatusCardProps) {
  const { action, errorDetails, title, tone, version } = updateStatusOf(updates);
  // With aria-disabled the action button keeps the focus but still receives clicks, so the handler
  // has to check isDisabled itself before it runs anything. Copying the details is offered only
  // when there is an action as well as details.
  return (
    <Card>
      <SettingRow>
        <ListRowText>
          <Title role="status" style={{ color: colors[tone] }}>
            {title}
          </Title>
          {version && (
            <Tooltip content={t`Installed version: ${version}`} side="bottom" align="start">
              <Version>{version}</Version>
            </Tooltip>
          )}
        </ListRowText>
        {action && errorDetails && (
          <Button onClick={() => runtime.copyToClipboard(errorDetails)}>{t`Copy details`}</Button>
        )}
        {action && (
          <Button
            // What it does changes under the keyboard, which should stay here.
            aria-disabled={action.isDisabled}
            onClick={() => action.isDisabled || void action.run()}
          >
            {action.label}
          </Button>
        )}
      </SettingRow>
    </Card>
  );
});
