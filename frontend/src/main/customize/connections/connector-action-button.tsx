/*
 * Draws the small icon button that runs a connector's primary action, and makes the press handler
 * that the detail page uses too. The item's action picks the label, the icon and whether the
 * button is disabled, while a press hands just the id to the connectors store.
 */
import { t } from "@lingui/core/macro";
import { ClockIcon } from "@phosphor-icons/react/Clock";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import type { MouseEvent } from "react";
import type { ConnectorItem } from "#shared/runtime/apps/connections/connector-item.ts";
import { connectorsOf } from "#shared/runtime/apps/connections/connectors.ts";
import { IconButton } from "../../../components/button/icon-button.tsx";
import { SimpleTooltip } from "../../../components/tooltip/simple-tooltip.tsx";
import { runtime } from "../../../runtime.ts";
import { actionLabel } from "./action-label.ts";

/** For a press. The second half of a double click would end what the first has begun. */
export function primaryAction(connectorId: string) {
  // The detail of a click event is its click count: 1 for a single click, 2 for the second of a
  // double click, and 0 for a press by keyboard, which therefore still runs.
  return ({ detail }: MouseEvent) => {
    if (detail < 2) connectorsOf(runtime).runPrimaryAction(connectorId);
  };
}

/** Connects an account, or ends that again. */
export const ConnectorActionButton = observer(function ConnectorActionButton({
  item,
}: {
  item: ConnectorItem;
}) {
  const { action, id } = item;
  // A press now cancels, so the label says that and not "Connecting…".
  const label = action === "connecting" ? t`Cancel connection` : actionLabel(action);
  const Icon = icons[action] ?? PlusIcon;
  return (
    <SimpleTooltip content={label}>
      <IconButton
        aria-label={label}
        disabled={action === "coming_soon"}
        onClick={primaryAction(id)}
      >
        <Icon size={14} />
      </IconButton>
    </SimpleTooltip>
  );
});

/**
 * Actions without an entry, such as retry_connect, get the plus.
 */
const icons: Partial<Record<ConnectorItem["action"], typeof PlusIcon>> = {
  coming_soon: ClockIcon,
  connecting: XIcon,
};
