/*
 * Keeps the set of unfolded agents, and unfolds an agent when the chat column turns to one of its
 * side conversations. `init` starts this following and `close` ends it. The reaction runs only
 * when the agent's id changes, so an agent that the user folds meanwhile stays folded.
 */
import { action, computed, observableRef, reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";

/** Which agents show their conversations in the sidebar. */
export class AgentExpansion {
  @observableRef accessor expandedAgentIds: ReadonlySet<string> = new Set();
  private stop: Disposer | undefined;

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    this.stop = reaction(
      () => this.activeChildConversationAgentId,
      (agentId) => agentId && this.expand(agentId),
      { fireImmediately: true },
    );
  }

  close() {
    this.stop?.();
  }

  /** The agent of the chat column's thread, unless that is its main one. */
  @computed get activeChildConversationAgentId(): string | null {
    const { panes, thread } = this.runtime;
    const item = panes.chat.threadId ? thread.list.itemOf(panes.chat.threadId) : undefined;
    return item && !item.isMain ? item.agentId : null;
  }

  isExpanded(agentId: string): boolean {
    return this.expandedAgentIds.has(agentId);
  }

  @action toggleExpanded(agentId: string) {
    // Only the reference is observed: a change inside the old set would reach nobody.
    const ids = new Set(this.expandedAgentIds);
    // `delete` answers false if the id was not there, and then it is added.
    if (!ids.delete(agentId)) ids.add(agentId);
    this.expandedAgentIds = ids;
  }

  expand(agentId: string) {
    if (!this.isExpanded(agentId)) this.toggleExpanded(agentId);
  }
}
