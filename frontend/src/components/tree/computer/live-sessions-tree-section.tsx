/*
 * Shows the desktop sessions of one computer as tree rows and carries clicks back to the card's
 * `desktop`. While the live state loads, a single spinner row stands in for the list. Otherwise
 * each store row becomes a tree item, matched by id with its session, and ending a session reports
 * the outcome in a toast.
 */
import { t } from "@lingui/core/macro";
import { MonitorIcon } from "@phosphor-icons/react/Monitor";
import { observer } from "mobx-react-lite";
import type { ComputerCard } from "#shared/runtime/computers/card/computer-card.ts";
import type { DesktopSession } from "#shared/runtime/computers/card/desktop-rows.ts";
import type { ComputerTreeRow } from "#shared/runtime/computers/card/tree-row.ts";
import { runtime } from "../../../runtime.ts";
import type { TreeItem } from "../section/tree-item.ts";
import { TreeSection } from "../section/tree-section.tsx";
import { computerTreeIcon } from "./computer-tree-icon.tsx";

/**
 * Has to equal the id that the store gives its create row; this match alone makes that row
 * clickable.
 */
const createRowId = "__create_live_session__";

interface LiveSessionsTreeSectionProps {
  card: ComputerCard;
  lineLevels?: readonly boolean[];
}

/** The screens of one computer that can be watched. */
export const LiveSessionsTreeSection = observer(function LiveSessionsTreeSection({
  card,
  lineLevels,
}: LiveSessionsTreeSectionProps) {
  const loading: TreeItem = {
    id: "__loading_desktop_state__",
    label: t`Loading live session state…`,
    loading: true,
  };
  return (
    <TreeSection
      id={`desktop-${card.id}`}
      title={t`Live sessions`}
      icon={<MonitorIcon size={14} />}
      tooltip={t`Let AI see and interact with this computer's screen`}
      lineLevels={lineLevels}
      items={
        card.loadingLiveState
          ? [loading]
          : card.desktop.treeRows.map((row) => toTreeItem(row, card))
      }
    />
  );
});

/**
 * Joins a row to its session by id. A row without a session gets no menu, whatever actions it
 * carries, and the create row gets a click handler in its place.
 */
function toTreeItem(row: ComputerTreeRow, { desktop }: ComputerCard): TreeItem {
  const { id, label, sublabel, tooltip, loading, disabled, actions } = row;
  const session = desktop.sessions.find((one) => one.id === id);
  return {
    id,
    icon: computerTreeIcon(row.icon),
    label,
    sublabel: sublabel || undefined,
    tooltip,
    loading,
    disabled,
    onClick: id === createRowId ? () => void desktop.createAndOpen() : undefined,
    actions:
      session &&
      actions.map((action) => ({
        label: action.label,
        danger: action.destructive,
        // Every action id other than "open" ends the session, so a new kind of action needs a
        // branch here.
        onSelect: () => (action.id === "open" ? desktop.open(session) : void end(session, desktop)),
      })),
  };
}

/**
 * Catches the failure itself, because the caller drops the promise and a rejection would otherwise
 * go unhandled.
 */
async function end({ id }: DesktopSession, desktop: ComputerCard["desktop"]) {
  try {
    await desktop.close(id);
    runtime.toast.success(t`Session ended`);
  } catch {
    runtime.toast.error(t`Failed to end session`);
  }
}
