/*
 * Derives from the runtime's stores what the Home tab shows: a row for the space assistant and for
 * each custom agent, and one notice for the threads that await an action. Both read the thread
 * families of the list, and the notice adds the asking children, whose rows this class fetches
 * itself and must close. Nothing is stored here, so the rows follow the stores; opening a thread
 * is the one action.
 */
import { t } from "@lingui/core/macro";
import { action, computed } from "mobx";
import { selectAskingChildren } from "../../../sync/queries/threads.ts";
import { isAtWork } from "../../../types/chat.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { AgentView } from "../../conversation/agents/agent-view.ts";
import type { ThreadFamily } from "../../conversation/thread/list/thread-families.ts";
import {
  newestFirst,
  type ThreadListItem,
  toThreadListItem,
} from "../../conversation/thread/list/thread-list-item.ts";
import { threadTabConfig } from "../../conversation/thread/tab/thread-tab-config.ts";
import { shownThreadTitle } from "../../conversation/thread/thread-title.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";

export interface AgentRow {
  agent: AgentView;
  working: boolean;
  /** Its profile shows in the work area. */
  selected: boolean;
  /**
   * Null while the list has no family for the agent; unread and chatOpen are then false.
   */
  main: ThreadListItem | null;
  unread: boolean;
  /** Its main thread shows in the chat column. */
  chatOpen: boolean;
}

interface NeedsYouRow {
  thread: ThreadListItem;
  title: string;
  subtitle: string;
}

const faceCount = 3;

/** The agents that the Home tab of the sidebar lists, and what waits for the user. */
export class HomeRows {
  private readonly askingChildren: SpaceRows;

  constructor(private readonly runtime: AppRuntime) {
    this.askingChildren = new SpaceRows(runtime, selectAskingChildren);
  }

  close() {
    this.askingChildren.close();
  }

  @computed get agentRows(): AgentRow[] {
    const { agents, panes, thread, unread } = this.runtime;
    // A tab in a hidden work pane counts as not shown, so no agent is selected then.
    const shown = panes.work.visible ? panes.work.activeTab?.config : undefined;
    const { spaceAssistant, customAgents } = agents;
    return [...(spaceAssistant ? [spaceAssistant] : []), ...customAgents].map((agent) => {
      const family = thread.list.families.find(({ agentId }) => agentId === agent.id);
      const main = family?.main ?? null;
      return {
        agent,
        working: threadsOf(family).some(({ status }) => isAtWork(status)),
        selected: shown?.type === "agent" && shown.agentId === agent.id,
        main,
        unread: main !== null && unread.isUnread(main.id, main.lastMessageAt),
        chatOpen: main !== null && panes.chat.sidebarActive?.threadId === main.id,
      };
    });
  }

  /**
   * A cut of the same rows, so the assistant comes first here too when there is one.
   */
  get agentFaceRows(): AgentRow[] {
    return this.agentRows.slice(0, faceCount);
  }

  @computed get needsYou(): NeedsYouRow | null {
    const listed = this.runtime.thread.list.families.flatMap(threadsOf);
    // The list and the asking children pass the same filter. It makes a new array, so the sort in
    // place leaves the stores' arrays alone.
    const waiting = [...listed, ...this.askingChildren.rows.map(toThreadListItem)]
      .filter(({ status }) => status === "awaiting_action")
      .sort(newestFirst);
    // Takes the newest thread and the count in one go; with nothing waiting the thread is
    // undefined and there is no notice.
    const { 0: thread, length: count } = waiting;
    if (!thread) return null;
    return {
      thread,
      title: count === 1 ? t`1 thing needs you` : t`${count} things need you`,
      subtitle: shownThreadTitle(thread.title) || t`A chat is waiting for your answer`,
    };
  }

  @action openThread({ id, title, lastMessageAt }: ThreadListItem) {
    const { panes, unread } = this.runtime;
    // Marks with the same lastMessageAt that agentRows asks about.
    unread.markRead(id, lastMessageAt);
    panes.navigation.openResource({ target: "chat", config: threadTabConfig(id, title) });
  }
}

/**
 * Main thread and children alike, so an agent counts as working when only a child is at work. No
 * family gives an empty list.
 */
function threadsOf(family: ThreadFamily | undefined): ThreadListItem[] {
  return family ? [family.main, ...family.children] : [];
}
