/*
 * Leads a deletion from question to answer: `request` names the agent, and `cancel` or a
 * successful `confirm` clears it. While the write runs, neither of these two does anything. After
 * a failure the agent stays named beside the error, so that `confirm` can be tried again.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, runInAction } from "mobx";
import { reviseAgent } from "../../../sync/queries/agents.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { AgentView } from "./agent-view.ts";

/** The question before a teammate is deleted. It only marks the row; the service deletes the threads. */
export class AgentDeletion {
  @observable accessor agentId: string | null = null;
  @observable accessor deleting = false;
  @observable accessor error: string | null = null;

  constructor(private readonly runtime: AppRuntime) {}

  /** Null also once somebody else has deleted it. */
  @computed get target(): AgentView | null {
    const agent = this.runtime.agents.agentById(this.agentId);
    return agent?.deletedAt ? null : agent;
  }

  @action request(agentId: string) {
    // Agents outside `customAgents` can't be asked about.
    if (!this.runtime.agents.customAgents.some(({ id }) => id === agentId)) return;
    this.agentId = agentId;
    this.error = null;
  }

  @action cancel() {
    if (this.deleting) return;
    this.agentId = null;
    this.error = null;
  }

  @action async confirm(): Promise<void> {
    const { agentId } = this;
    if (!agentId || this.deleting) return;
    this.deleting = true;
    this.error = null;
    // A failure becomes false instead of an exception, so `deleting` is reset either way.
    const isDeleted = await this.runtime.db
      .execute(...reviseAgent(agentId, { enabled: 0, deleted_at: Date.now() }))
      .then(
        () => true,
        () => false,
      );
    // Code after an `await` is no longer inside the action, so these changes need one of their
    // own.
    runInAction(() => {
      this.deleting = false;
      if (isDeleted) this.agentId = null;
      else this.error = t`Delete failed`;
    });
  }
}
