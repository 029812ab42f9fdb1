import { action, observable } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { Connectors } from "./connectors.ts";

/** Which connector the user looks at or for. All else comes with the views (`connectorsOf`). */
export class ConnectionsStore implements RuntimeModule {
  @observable accessor selectedIntegrationId: string | null = null;
  @observable accessor searchQuery = "";
  connectors: Connectors | null = null;

  constructor(private readonly runtime: AppRuntime) {}

  init() {}

  /** Ends what is being connected. */
  close() {
    this.connectors?.attempts.endAll();
  }

  /** The user types into the form of an account. */
  get asksForCredentials(): boolean {
    return Boolean(this.connectors?.credentials.connector);
  }

  /** Goes on once the user lets go of what was typed into that form. */
  leaveForm(next: () => void) {
    if (this.asksForCredentials) this.connectors?.credentials.leave(next);
    else next();
  }

  @action openDetail(connectorId: string) {
    this.selectedIntegrationId = connectorId;
    this.runtime.customize.open("connections");
  }

  @action closeDetail() {
    this.selectedIntegrationId = null;
  }

  @action setSearchQuery(query: string) {
    this.searchQuery = query;
  }
}
