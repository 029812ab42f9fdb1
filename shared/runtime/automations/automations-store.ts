import { action, computed, observableRef, when } from "mobx";
import { selectAutomations } from "../../sync/queries/agents.ts";
import type { AppRuntime } from "../app-runtime.ts";
import type { Disposer } from "../disposers.ts";
import { fetchCode, fetchCommandCode } from "../page/fetch-code.ts";
import type { RuntimeModule } from "../runtime-module.ts";
import { SpaceRows } from "../sync/space-rows.ts";
import type { AutomationPanel } from "./automation-panel.ts";
import type { AutomationRow } from "./listed-automation.ts";

/** The automations of the open space, which are followed once they are read. */
export class AutomationsStore implements RuntimeModule {
  /** Null until the first page needs it. */
  @observableRef accessor panel: AutomationPanel | null = null;
  private readonly automations: SpaceRows;
  private openingPanel: Promise<AutomationPanel> | null = null;
  /** Ends the wait for an automation that is to be opened. */
  private stopWaiting: Disposer | null = null;

  constructor(private readonly runtime: AppRuntime) {
    this.automations = new SpaceRows(runtime, selectAutomations);
  }

  init() {}

  close() {
    this.stopWaiting?.();
    this.panel?.close();
    this.setPanel(null);
    this.openingPanel = null;
    this.automations.close();
  }

  /** Loads all that only pages about automations need. There is one panel for the life of the page. */
  openPanel(): Promise<AutomationPanel> {
    this.openingPanel ??= fetchCode(() => import("./automation-panel.ts"))
      .then(({ AutomationPanel }) => {
        const panel = new AutomationPanel(this.runtime);
        this.setPanel(panel);
        return panel;
      })
      .catch((error) => {
        this.openingPanel = null;
        throw error;
      });
    return this.openingPanel;
  }

  /** The one changed last comes first. */
  get rows(): readonly AutomationRow[] {
    return this.automations.rows as readonly AutomationRow[];
  }

  @computed get rowsById(): ReadonlyMap<string, AutomationRow> {
    return new Map(this.rows.map((row) => [row.id, row]));
  }

  get automationNameMap(): ReadonlyMap<string, string> {
    return this.automations.names;
  }

  /** For a link or a tool call, whose automation may be so new that its row is still to come. */
  openAutomationReference(automationId: string) {
    const { panes } = this.runtime;
    const { scopeKey } = panes;
    this.stopWaiting?.();
    this.stopWaiting = when(
      () => panes.scopeKey !== scopeKey || this.rowsById.has(automationId),
      () => void this.openReference(automationId),
    );
  }

  private async openReference(automationId: string): Promise<void> {
    const panel = await fetchCommandCode(this.runtime, () => this.openPanel());
    const row = this.rowsById.get(automationId);
    if (!panel || !row) return;
    this.runtime.actions.openAutomations(row.agent_id ?? undefined);
    panel.editor.openEdit(row);
  }

  @action private setPanel(panel: AutomationPanel | null) {
    this.panel = panel;
  }
}
