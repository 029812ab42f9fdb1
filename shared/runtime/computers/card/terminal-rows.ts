/*
 * Lists the terminals of one computer as tree rows and passes on what the user does with them. The
 * entries come from the device's own snapshot or from the panel's rows, and both take the shape of
 * TerminalEntry before treeRows labels them. Opening and creating go through inDesktopProgram,
 * while killing and refreshing go straight to the panel's session actions.
 */
import { t } from "@lingui/core/macro";
import { computed } from "mobx";
import type { ComputerCard } from "./computer-card.ts";
import { inDesktopProgram } from "./in-desktop-program.ts";
import type { ComputerTreeRow } from "./tree-row.ts";

export interface TerminalEntry {
  id: string;
  shell: string | null;
  cwd: string | null;
}

/** The terminals of one computer. */
export class ComputerTerminalRows {
  constructor(private readonly card: ComputerCard) {}

  /** Of this device nobody knows them sooner than its own program. */
  @computed get entries(): readonly TerminalEntry[] {
    const { id, isCurrentDevice, panel } = this.card;
    const { hasSnapshot, terminals } = panel.runtime.currentDeviceState;
    // Until the first snapshot the stored rows stand in, so the list need not be blank. Afterwards
    // the snapshot counts alone, even when it has no terminals.
    if (!isCurrentDevice || !hasSnapshot) return panel.rows.terminalsByComputer.of(id);
    // Empty texts become null, so a nameless shell gets the default label.
    return terminals.map(({ id, name, cwd }) => ({ id, shell: name || null, cwd: cwd || null }));
  }

  get treeRows(): readonly ComputerTreeRow[] {
    const actions = [
      { id: "open", label: t`Open` },
      { id: "kill", label: t`Kill`, destructive: true },
    ];
    const sessions = this.entries.map(({ id, shell, cwd }) => ({
      id,
      icon: "terminal",
      label: shell || t`Terminal`,
      sublabel: cwd,
      actions,
    }));
    const create = { icon: "plus", label: t`New terminal`, actions: [] };
    // The row for a new terminal comes last and is there even when nothing runs.
    return [...sessions, { id: "__create_terminal_session__", ...create }];
  }

  open({ id, shell, cwd }: TerminalEntry) {
    const { id: computerId, label: computerLabel, panel } = this.card;
    const session = { id, computerId, computerLabel, shell, cwd };
    inDesktopProgram(panel.runtime, ({ terminal }) => terminal.reattachSession(session));
  }

  create() {
    const { id: computerId, panel } = this.card;
    inDesktopProgram(panel.runtime, ({ terminal }) => terminal.openTerminal({ computerId }));
  }

  kill(sessionId: string): Promise<void> {
    return this.card.panel.actions.sessions.killTerminal(sessionId);
  }

  /** Brings the list in step with the shells that run there. */
  refresh() {
    return this.card.panel.actions.sessions.refreshTerminals(this.card.id);
  }
}
