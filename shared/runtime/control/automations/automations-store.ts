import { isOn } from "../../../schedules/automation-state.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import { selectAutomations } from "../../../sync/queries/agents.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { fetchCommandCode } from "../../ground/page/fetch-code.ts";
import { LatePart } from "../../ground/stores/late-part.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import type { AutomationPanel } from "./automation-panel.ts";
import type { AutomationRow } from "./listed-automation.ts";

/** The automations of the open space, which are followed once they are read. */
export class AutomationsStore implements RuntimeModule {
  private readonly automations: SpaceRows;
  private readonly latePanel: LatePart<AutomationPanel>;

  constructor(private readonly runtime: AppRuntime) {
    this.automations = new SpaceRows(runtime, selectAutomations);
    this.latePanel = new LatePart(async () => {
      const { AutomationPanel } = await import("./automation-panel.ts");
      return new AutomationPanel(runtime);
    });
  }

  init() {}

  close() {
    this.latePanel.close();
    this.automations.close();
  }

  /** Null until the first page needs it. */
  get panel(): AutomationPanel | null {
    return this.latePanel.current;
  }

  /** Loads all that only pages about automations need. There is one panel for the life of the page. */
  openPanel(): Promise<AutomationPanel> {
    return this.latePanel.open();
  }

  /** The automation changed last comes first. */
  get rows(): readonly AutomationRow[] {
    return this.automations.rows as readonly AutomationRow[];
  }

  /** How many run as this user, and stop when they leave the space. */
  countOf(userId: string): number {
    return this.rows.filter((row) => row.user_id === userId && isOn(row, this.agentOf(row))).length;
  }

  agentOf({ agent_id }: Pick<AutomationRow, "agent_id">): SqlRow | undefined {
    const { rows, spaceAssistant } = this.runtime.agents;
    const agentId = agent_id ?? spaceAssistant?.id;
    return rows.find(({ id }) => id === agentId);
  }

  get automationNameMap(): ReadonlyMap<string, string> {
    return this.automations.names;
  }

  /** For a link or a tool call. */
  async openAutomationReference(automationId: string): Promise<void> {
    const panel = await fetchCommandCode(this.runtime, () => this.openPanel());
    panel?.openReference(automationId);
  }
}
