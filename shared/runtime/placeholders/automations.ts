/*
 * Keeps the rows of the automations query and hands out their names by id. The `SpaceRows` is
 * created with the module and closed with it; opening a reference to an automation only calls
 * `sayNotThereYet`.
 */
import { selectAutomations } from "../../sync/queries/agents.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";
import { SpaceRows } from "../sync/space-rows.ts";
import { sayNotThereYet } from "./not-there-yet.ts";

export class AutomationsPlaceholder extends EmptyModule {
  private readonly automations: SpaceRows;

  constructor(private readonly runtime: AppRuntime) {
    super();
    this.automations = new SpaceRows(runtime, selectAutomations);
  }

  override close() {
    this.automations.close();
  }

  get automationNameMap(): ReadonlyMap<string, string> {
    return this.automations.names;
  }

  openAutomationReference(_automationId: string) {
    sayNotThereYet(this.runtime);
  }
}
