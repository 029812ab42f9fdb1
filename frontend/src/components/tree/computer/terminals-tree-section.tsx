/*
 * Shows the terminal sessions of one computer as tree rows and passes clicks to the `TerminalRows`
 * it is given. Rows and sessions are separate lists joined by id, and the section keeps no state
 * of its own.
 */
import { t } from "@lingui/core/macro";
import { TerminalIcon } from "@phosphor-icons/react/Terminal";
import { observer } from "mobx-react-lite";
import type { ComputerTreeRow } from "#shared/runtime/computers/card/tree-row.ts";
import type { TreeItem } from "../section/tree-item.ts";
import { TreeSection } from "../section/tree-section.tsx";
import { computerTreeIcon } from "./computer-tree-icon.tsx";

/**
 * Has to match the id of the store's create row, or that row cannot be clicked.
 */
const createRowId = "__create_terminal_session__";

/** The terminal sessions of one computer. */
export interface TerminalRows<Entry extends { id: string } = { id: string }> {
  readonly treeRows: readonly ComputerTreeRow[];
  readonly entries: readonly Entry[];
  create(): void;
  /**
   * Written as a method so that TypeScript accepts an object with a richer entry type as plain
   * `TerminalRows`; a function property would be refused under strict function types.
   */
  open(entry: Entry): void;
  kill(sessionId: string): void;
}

interface TerminalsTreeSectionProps {
  terminal: TerminalRows;
  computerId: string;
  lineLevels?: readonly boolean[];
}

export const TerminalsTreeSection = observer(function TerminalsTreeSection({
  terminal,
  computerId,
  lineLevels,
}: TerminalsTreeSectionProps) {
  return (
    <TreeSection
      id={`terminals-${computerId}`}
      title={t`Terminals`}
      icon={<TerminalIcon size={12} />}
      tooltip={t`Command-line sessions running on this computer`}
      lineLevels={lineLevels}
      items={terminal.treeRows.map((row) => toTreeItem(row, terminal))}
    />
  );
});

function toTreeItem(row: ComputerTreeRow, terminal: TerminalRows): TreeItem {
  const { id, label, loading, disabled, actions } = row;
  const open = () => {
    // Looked up on click and not on render, so a session that has gone by then is ignored.
    const entry = terminal.entries.find((session) => session.id === id);
    if (entry) terminal.open(entry);
  };
  // The create row is clickable only while it has no actions, since `onClick` would take the place
  // of their menu. Every action other than "open" kills the session.
  return {
    id,
    label,
    loading,
    disabled,
    icon: computerTreeIcon(row.icon),
    sublabel: row.sublabel || undefined,
    tooltip: row.tooltip,
    onClick: id === createRowId && actions.length === 0 ? () => terminal.create() : undefined,
    actions: actions.map((action) => ({
      label: action.label,
      danger: action.destructive,
      onSelect: action.id === "open" ? open : () => terminal.kill(id),
    })),
  };
}
