/*
 * Keeps the open space's agent rows and derives from them the lists and lookups other code reads.
 * The editor's actions load the writing code on demand and run under one saving flag, which locks
 * the stage and gathers failures into `error`. Drafts live outside the store and go once their
 * save or request succeeds. Conversations start from a described main thread, which is found or
 * written before its tab is opened.
 */
import { action, computed, observable, observableRef, runInAction } from "mobx";
import { agentMainThreadId } from "../../../sync/deterministic-uuid.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import { selectAgents } from "../../../sync/queries/agents.ts";
import { selectSkills } from "../../../sync/queries/skills.ts";
import type { Statement } from "../../../sync/queries/sql.ts";
import {
  ensureMainThread,
  insertSidebarThread,
  type NewThread,
  selectAgentMainThread,
} from "../../../sync/queries/threads.ts";
import { DEFAULT_THREAD_TITLE } from "../../../types/chat.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { writeAll } from "../../ground/db/sql-writer.ts";
import { fetchCode } from "../../ground/page/fetch-code.ts";
import { catchWordsFor } from "../../ground/page/take-first-words.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import { watchUserRows } from "../../ground/sync/watch-user-rows.ts";
import type { UnsentEntries } from "../../ground/unsent/unsent-entries.ts";
import type { OpenOptions } from "../../workspace/panes/open-defaults.ts";
import { threadTabConfig } from "../thread/tab/thread-tab-config.ts";
import { AgentDeletion } from "./agent-deletion.ts";
import { AgentExpansion } from "./agent-expansion.ts";
import type { AgentDraft, AgentProfileInput } from "./agent-form.ts";
import { type AgentView, toAgentView } from "./agent-view.ts";

/** "choose" and "ai" both ask for a description; "ai" follows a request that has failed. */
export type AgentEditorStage = "choose" | "ai" | "manual";

/** The one entry among the drafts of teammates. */
const newAgent = "new";

/**
 * Imported on demand, so the writing code is not part of what loads with the store.
 */
const loadWrites = () => fetchCode(() => import("./agent-writes.ts"));

/** The agents of the open space, the editor that makes one, and the way into a conversation. */
export class AgentsStore implements RuntimeModule {
  /**
   * Tracked by reference: a change shows when the whole array is replaced, not when it is altered
   * in place.
   */
  @observableRef accessor rows: readonly SqlRow[] = [];
  @observable accessor editorOpen = false;
  @observable accessor editorStage: AgentEditorStage = "choose";
  /** What the editor begins with. */
  @observableRef accessor editorDraft: AgentDraft | null = null;
  /** A profile is being written, or a request handed to the assistant. */
  @observable accessor saving = false;
  @observable accessor error: string | null = null;
  readonly deletion: AgentDeletion;
  readonly expansion: AgentExpansion;

  private readonly skills: SpaceRows;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.deletion = new AgentDeletion(runtime);
    this.expansion = new AgentExpansion(runtime);
    this.skills = new SpaceRows(runtime, selectSkills);
  }

  init() {
    this.disposers.add(
      watchUserRows(this.runtime, selectAgents, {
        onRows: (rows) => {
          this.rows = rows;
        },
        // Clears what belonged to the former rows, including an open editor and a deletion
        // awaiting an answer.
        forget: () => {
          this.rows = [];
          this.closeEditor();
          this.deletion.cancel();
        },
      }),
    );
    this.expansion.init();
  }

  close() {
    this.expansion.close();
    this.skills.close();
    this.disposers.dispose();
  }

  /** Deleted ones too. */
  @computed get agents(): AgentView[] {
    // Cached until `rows` is replaced. Deleted agents are kept so that lookups and the name check
    // still find them.
    return this.rows.map(toAgentView);
  }

  /**
   * Null until the assistant's row has arrived.
   */
  @computed get spaceAssistant(): AgentView | null {
    return (
      this.agents.find(({ kind, deletedAt }) => kind === "space_assistant" && !deletedAt) ?? null
    );
  }

  @computed get customAgents(): AgentView[] {
    return this.agents.filter(({ kind, deletedAt }) => kind === "custom" && !deletedAt);
  }

  get skillRows(): readonly SqlRow[] {
    return this.skills.rows;
  }

  /**
   * Finds deleted agents as well. A null or undefined id matches nothing, since ids in the view
   * are strings.
   */
  agentById(agentId: string | null | undefined): AgentView | null {
    return this.agents.find(({ id }) => id === agentId) ?? null;
  }

  openProfile(agentId: string, options: OpenOptions = {}) {
    const config = { type: "agent", agentId } as const;
    // Options are spread last, so they win over the defaults before them.
    this.runtime.panes.navigation.openResource({ target: "work", config, ...options });
  }

  openProfileFullWidth(agentId: string) {
    // Opens the profile first and then widens its pane, both without animation.
    this.openProfile(agentId, { animate: false });
    this.runtime.panes.setPaneMaximized("work", true, { animate: false });
  }

  /** With what was typed when the editor was last closed. */
  @action openCreate() {
    this.editorStage = "choose";
    // Read at opening, so later calls of `keepDraft` do not change what the editor began with.
    this.editorDraft = this.drafts.get(newAgent) ?? null;
    this.error = null;
    this.editorOpen = true;
    // Now, so that saving needs no network. A failure shows when the code is needed.
    loadWrites().catch(() => {});
  }

  @action setEditorStage(stage: AgentEditorStage) {
    // Ignored while saving. The failure path of `askTovane` sets the field itself.
    if (!this.saving) this.editorStage = stage;
  }

  keepDraft(draft: AgentDraft) {
    this.drafts.put(newAgent, draft);
  }

  /**
   * Leaves the draft alone, so that reopening restores it.
   */
  @action closeEditor() {
    this.editorOpen = false;
    this.error = null;
  }

  /** `threadId` is the main thread of a new teammate, and null after an edit. */
  async save(profile: AgentProfileInput): Promise<{ agentId: string; threadId: string | null }> {
    // A refused or failed write throws here, before the draft is removed or the editor closed, so
    // nothing typed is lost.
    const saved = await (await loadWrites()).saveAgent(this.runtime, profile);
    // An edit must not throw away the draft of an unrelated new teammate.
    if (!profile.id) this.drafts.remove(newAgent);
    this.closeEditor();
    return saved;
  }

  /**
   * Like `save`, but a failure lands in `error` instead of being thrown.
   */
  async submit(profile: AgentProfileInput): Promise<void> {
    await this.whileSaving(async () => {
      const { agentId, threadId } = await this.save(profile);
      // A thread id comes with a new teammate, whose profile is then opened. After an edit it is
      // null.
      if (threadId) this.openProfile(agentId);
    });
  }

  /** The editor holds the description until the assistant's thread has it. */
  async askTovane(description: string): Promise<void> {
    // A blank description or no open space ends quietly, without setting an error.
    if (!description.trim() || !this.runtime.space.currentSpaceId) return;
    await this.whileSaving(
      async () => {
        // Awaited in full before the draft goes: a failure skips the next two lines and keeps it.
        await (await loadWrites()).askForTeammate(this.runtime, description.trim());
        this.drafts.remove(newAgent);
        this.closeEditor();
      },
      () => {
        this.editorStage = "ai";
        // The editor may have been closed while the request ran, so it is opened again to show the
        // error.
        this.editorOpen = true;
      },
    );
  }

  async grantApps(agentId: string, installationIds: readonly string[]): Promise<void> {
    await (await loadWrites()).grantApps(this.runtime, agentId, installationIds);
  }

  async message(agentId: string): Promise<void> {
    await this.showInChats(agentId);
    // Ends the work pane's full width, so that it does not take the chat's room.
    this.runtime.panes.setPaneMaximized("work", false);
  }

  /** Opens the agent's main thread, which is made or taken from the archive if need be. */
  async showInChats(agentId: string, isStillWanted = () => true): Promise<string> {
    const { db } = this.runtime;
    const main = await this.describeMainThread(agentId);
    const [row] = await db.getAll(...selectAgentMainThread(main.spaceId, main.userId, agentId));
    // An existing row's id is preferred to the derived one.
    const id = row ? String(row.id) : main.id;
    // Three cases: no row, and the thread is written; an archived row, and it is brought back;
    // otherwise nothing is written.
    if (!row) {
      await this.write(main, ensureMainThread(main));
    } else if (row.archived_at !== null) {
      await db.update("threads", { archived_at: null, sidebar_slot: 0 }, "id = ?", [id]);
    }
    // Asked after the awaits, so a caller can drop the opening late. The thread stays made or
    // restored, and its id is returned either way.
    return isStillWanted() ? this.open({ ...main, id }) : id;
  }

  /** Whoever asks for it writes on at once, while it opens. */
  createConversation(agentId: string): Promise<string> {
    return catchWordsFor(this.makeConversation(agentId), (words) =>
      this.runtime.panes.chat.shownInput?.typeOn(words),
    );
  }

  private async makeConversation(agentId: string): Promise<string> {
    const main = await this.describeMainThread(agentId);
    const thread = { ...main, id: crypto.randomUUID(), title: DEFAULT_THREAD_TITLE };
    // The main thread is ensured in the same write, ahead of the new conversation, so an agent
    // gets one even if its first conversation is a side one.
    await this.write(thread, [...ensureMainThread(main), insertSidebarThread(thread)]);
    return this.open(thread);
  }

  /**
   * Looked up on each read by the current user's id, so each user has drafts of their own.
   */
  private get drafts(): UnsentEntries<AgentDraft> {
    return this.runtime.unsent.entriesOf(`${this.runtime.session.user?.id}`, "agents");
  }

  @action private async whileSaving(work: () => Promise<void>, onFailure?: () => void) {
    // A second call while one is running does nothing and reports nothing, which stops a double
    // click from saving twice.
    if (this.saving) return;
    this.saving = true;
    this.error = null;
    // Success becomes null and failure its text, so the code below runs in both cases and `saving`
    // is reset.
    const failure = await work().then(() => null, failureText);
    // The outer action ends at the first await, so these changes need one of their own. Flag,
    // error and the failure handler's changes then show together.
    runInAction(() => {
      this.saving = false;
      if (!failure) return;
      this.error = failure;
      onFailure?.();
    });
  }

  /**
   * Gathers what a thread row needs and writes nothing. An unknown or disabled agent, no space or
   * no user is refused here, before any write.
   */
  private async describeMainThread(agentId: string): Promise<NewThread> {
    const agent = this.agentById(agentId);
    const spaceId = this.runtime.space.currentSpaceId;
    const userId = this.runtime.session.user?.id;
    if (!agent?.enabled || !spaceId || !userId) throw new Error("Agent is unavailable");
    // Derived from space, user and agent, so each device arrives at the same main thread id.
    const id = await agentMainThreadId(spaceId, userId, agentId);
    const { name: title, modelId } = agent;
    return { id, title, spaceId, userId, agentId, modelId, time: Date.now() };
  }

  private async write({ userId }: NewThread, statements: readonly Statement[]): Promise<void> {
    // The user may have changed during the awaits since the thread was described. Its rows must
    // not be written under another session.
    if (userId !== this.runtime.session.user?.id) throw new Error("Agent is unavailable");
    await writeAll(this.runtime.db, statements);
  }

  /** Not if the user has gone elsewhere meanwhile: the tab would land among those of another space. */
  private open({ id, title, spaceId, userId }: NewThread): string {
    const { panes, session, space } = this.runtime;
    if (spaceId === space.currentSpaceId && userId === session.user?.id) {
      panes.navigation.openResource({ target: "chat", config: threadTabConfig(id, title) });
    }
    // Returned even when no tab was opened, since the thread itself exists.
    return id;
  }
}
