/*
 * Holds one agent's place among the panes, with its page kept apart until the page code arrives.
 * Title and icon are read from the runtime's agents by the configured id, so they work before any
 * page exists. `open` receives the page class from its caller, builds one page and starts it; from
 * then on the dirty mark, discarding and closing go through that page.
 */
import { t } from "@lingui/core/macro";
import { action, observable, observableRef } from "mobx";
import type { AgentTabConfig } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { TabIcon } from "../../ground/icons/tab-icon.ts";
import type {
  AsksBeforeClosing,
  TabBase,
  TabCloseConfirm,
  TabMarks,
} from "../../workspace/tabs/open-tab.ts";
import type { AgentPage } from "./agent-page.ts";
import type { AgentView } from "./agent-view.ts";

/** An agent as the panes hold it. Until its page is first shown it is only a name and a face. */
export class AgentTab implements TabBase<"agent">, AsksBeforeClosing {
  readonly type = "agent";
  @observableRef accessor page: AgentPage | null = null;
  @observable accessor pendingClose = false;

  constructor(
    readonly id: string,
    readonly config: AgentTabConfig,
    private readonly runtime: AppRuntime,
  ) {}

  dispose() {
    this.page?.close();
  }

  /**
   * Looked up again on each read, so a rename reaches the title and icon. Null when no row has
   * this id.
   */
  get agent(): AgentView | null {
    return this.runtime.agents.agentById(this.config.agentId);
  }

  get title(): string {
    // The generic word stands in while the agent's row is not there.
    return this.agent?.name ?? t`Agent`;
  }

  get displayTitle(): string {
    return this.title;
  }

  get tabSubtitle(): string {
    return t`Agent`;
  }

  get tabIcon(): TabIcon {
    if (!this.agent) return { kind: "static", icon: "agent" };
    const { name, avatarUrl, avatarConfig } = this.agent;
    return { kind: "agent", name, avatarUrl, avatarConfig };
  }

  get isDirty(): boolean {
    return this.page?.isDirty ?? false;
  }

  get tabStatus(): TabMarks["tabStatus"] {
    return this.isDirty ? { kind: "dirty" } : null;
  }

  /** Its view brings the code along. */
  @action open(Page: typeof AgentPage) {
    // A second call keeps the page already there, and with it whatever has been typed.
    if (this.page) return;
    this.page = new Page(this.runtime, this.config.agentId);
    this.page.init();
  }

  @action setPendingClose(isPending: boolean) {
    this.pendingClose = isPending;
  }

  getCloseConfirm(): TabCloseConfirm {
    const discard = () => {
      // Drops the page's edits before the tab is closed by its id.
      this.page?.discard();
      this.runtime.panes.closeTabById(this.id, { force: true });
    };
    // Staying withdraws the pending close and leaves page and edits alone.
    const stay = () => this.setPendingClose(false);
    return {
      title: t`Discard changes?`,
      subtitle: t`What you have written here will be lost.`,
      options: [
        { id: "cancel", label: t`Keep editing`, kind: "cancel", run: stay },
        { id: "discard", label: t`Discard`, kind: "destructive", run: discard },
      ],
    };
  }
}
