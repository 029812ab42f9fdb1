/*
 * Holds the agent rows that the database watch delivers, derives views from them, and opens
 * profiles and conversations. Both ways into a conversation first describe the agent's main
 * thread, which also checks that the agent can be used. They then write what is needed and open a
 * tab last. Time passes between these steps, so user and space are compared again before they are
 * relied on.
 */
import { computed, observableRef } from "mobx";
import { agentMainThreadId } from "../../sync/deterministic-uuid.ts";
import type { SqlRow } from "../../sync/engine.ts";
import { selectAgents } from "../../sync/queries/agents.ts";
import type { Statement } from "../../sync/queries/sql.ts";
import {
  ensureMainThread,
  insertSidebarThread,
  type NewThread,
  selectAgentMainThread,
  shiftSidebarSlots,
} from "../../sync/queries/threads.ts";
import { DEFAULT_THREAD_TITLE } from "../../types/chat.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { executeAll } from "../db/sql-writer.ts";
import { Disposers } from "../disposers.ts";
import { sayNotThereYet } from "../placeholders/not-there-yet.ts";
import type { RuntimeModule } from "../runtime-module.ts";
import { watchUserRows } from "../sync/watch-user-rows.ts";
import { threadTabConfig } from "../thread/tab/thread-tab.ts";
import { type AgentView, toAgentView } from "./agent-view.ts";

/** The agents of the open space, and the way into a conversation with one. */
export class AgentsStore implements RuntimeModule {
  /**
   * Observed by reference: a new array must be assigned, as a change inside the old one would go
   * unnoticed.
   */
  @observableRef accessor rows: readonly SqlRow[] = [];
  /** A placeholder: agents cannot be deleted yet. */
  readonly deletion = { request(_agentId: string) {} };

  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    this.disposers.add(
      watchUserRows(this.runtime, selectAgents, {
        onRows: (rows) => {
          this.rows = rows;
        },
        forget: () => {
          this.rows = [];
        },
      }),
    );
  }

  close() {
    this.disposers.dispose();
  }

  /** Deleted ones too. */
  @computed get agents(): AgentView[] {
    // Read only to make the language a dependency, since `toAgentView` puts translated text into
    // the views.
    void this.runtime.locale.currentLocale;
    return this.rows.map(toAgentView);
  }

  /**
   * Null also before the first rows have arrived.
   */
  @computed get spaceAssistant(): AgentView | null {
    return (
      this.agents.find(({ kind, deletedAt }) => kind === "space_assistant" && !deletedAt) ?? null
    );
  }

  @computed get customAgents(): AgentView[] {
    return this.agents.filter(({ kind, deletedAt }) => kind === "custom" && !deletedAt);
  }

  /**
   * Finds deleted agents as well, so a caller that wants living ones must look at `deletedAt`.
   */
  agentById(agentId: string | null | undefined): AgentView | null {
    return this.agents.find(({ id }) => id === agentId) ?? null;
  }

  openProfile(agentId: string) {
    this.runtime.panes.navigation.openResource({ config: { type: "agent", agentId } });
  }

  openProfileFullWidth(agentId: string) {
    this.openProfile(agentId);
    this.runtime.panes.setPaneMaximized("work", true);
  }

  /** A placeholder: agents cannot be made yet. */
  openCreate() {
    sayNotThereYet(this.runtime);
  }

  /** Opens the agent's main thread, which is made or taken from the archive if need be. */
  async showInChats(agentId: string, isStillWanted = () => true): Promise<string> {
    const { db } = this.runtime;
    const main = await this.describeMainThread(agentId);
    const [row] = await db.getAll(...selectAgentMainThread(main.spaceId, main.userId, agentId));
    // The id of a thread that is already stored wins over the derived one, and is the one opened
    // and returned below.
    const id = row ? String(row.id) : main.id;
    if (!row) {
      await this.write(main, ensureMainThread(main));
    } else if (row.archived_at !== null) {
      await db.update("threads", { archived_at: null, sidebar_slot: 0 }, "id = ?", [id]);
    }
    // Asked only after all the waiting, so a caller can still call off the opening. The thread is
    // written and its id returned either way.
    return isStillWanted() ? this.open({ ...main, id }) : id;
  }

  async createConversation(agentId: string): Promise<string> {
    const main = await this.describeMainThread(agentId);
    // Takes space, user, agent and model from the main thread, but a random id, so each call makes
    // another conversation.
    const thread = { ...main, id: crypto.randomUUID(), title: DEFAULT_THREAD_TITLE };
    // The main thread is ensured here too. The slots are shifted before the new thread is
    // inserted, and all statements go through one transaction.
    await this.write(thread, [
      ...ensureMainThread(main),
      shiftSidebarSlots(main.spaceId, main.userId, agentId),
      insertSidebarThread(thread),
    ]);
    return this.open(thread);
  }

  /**
   * Throws if the agent is unknown or disabled, or if no space or user is at hand. Space and user
   * are read before the wait for the id, so all fields describe the same moment. The id is derived
   * from space, user and agent, so repeated calls agree on it.
   */
  private async describeMainThread(agentId: string): Promise<NewThread> {
    const agent = this.agentById(agentId);
    const spaceId = this.runtime.space.currentSpaceId;
    const userId = this.runtime.session.user?.id;
    if (!agent?.enabled || !spaceId || !userId) throw new Error("Agent is unavailable");
    const id = await agentMainThreadId(spaceId, userId, agentId);
    const { name: title, modelId } = agent;
    return { id, title, spaceId, userId, agentId, modelId, time: Date.now() };
  }

  private async write({ userId }: NewThread, statements: readonly Statement[]): Promise<void> {
    // The user may have changed while the thread was being described; nothing is then written
    // under the former one. A change of space does not stop the write, only the opening of the
    // tab.
    if (userId !== this.runtime.session.user?.id) throw new Error("Agent is unavailable");
    await this.runtime.db.writeTransaction((transaction) => executeAll(transaction, statements));
  }

  /** Not if the user has gone elsewhere meanwhile: the tab would land among those of another space. */
  private open({ id, title, spaceId, userId }: NewThread): string {
    const { panes, session, space } = this.runtime;
    if (spaceId === space.currentSpaceId && userId === session.user?.id) {
      panes.navigation.openResource({ target: "chat", config: threadTabConfig(id, title) });
    }
    // Returned whether or not a tab was opened.
    return id;
  }
}
