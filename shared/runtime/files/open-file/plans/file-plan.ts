/*
 * Ties an open plan file to the thread that is linked to it. startPlanWatch keeps linkedThreads in
 * step with the database, and the getters derive from them and from the file's checklist which
 * control and menu entry are offered. runPlan opens the thread's tab, waits for its composer and
 * leaves the prompt to plan-actions. Until startPlanWatch has run, no thread counts as linked, and
 * its disposer has to be called to end the query.
 */
import { t } from "@lingui/core/macro";
import {
  action,
  compareStructural,
  computed,
  observableRef,
  reaction,
  runInAction,
  when,
} from "mobx";
import type { SqlRow } from "../../../../sync/engine.ts";
import { selectThreadsForPlanFile } from "../../../../sync/queries/threads.ts";
import { isAtWork } from "../../../../types/chat.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { ThreadTab } from "../../../conversation/thread/tab/thread-tab.ts";
import { threadTabConfig } from "../../../conversation/thread/tab/thread-tab-config.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import type { FileContent, FileMenuAction } from "../file-content.ts";
import { runPlan, unlinkPlan } from "./plan-actions.ts";
import { planChecklistProgress } from "./plan-checklist.ts";
import { type PlanControlMode, planControlMode } from "./plan-rules.ts";

/** Whoever has waited longer for a thread no longer expects it to start by itself. */
const openingLimitMs = 30_000;

/** A plan file that is open, and the thread that works through it. */
export class FilePlan {
  /** Two at most, which is enough to tell whether just one thread has the plan. */
  @observableRef accessor linkedThreads: readonly SqlRow[] = [];

  constructor(
    private readonly content: FileContent,
    private readonly runtime: AppRuntime,
  ) {}

  startPlanWatch(): Disposer {
    const { content, runtime } = this;
    const show = action((rows: readonly SqlRow[]) => {
      this.linkedThreads = rows;
    });
    let stopWatch: Disposer | undefined;
    // Compared by content, so a query that is built again with the same text and parameters keeps
    // its watch.
    const stopFollowing = reaction(
      () => selectThreadsForPlanFile(content.spaceId, content.containerId, content.filePath),
      ([sql, params]) => {
        // The old watch ends before the rows are emptied. Otherwise threads of the earlier path
        // could still show after the file has moved.
        stopWatch?.();
        show([]);
        stopWatch = sql === null ? undefined : runtime.db.watchRows(sql, params, show, runInAction);
      },
      { fireImmediately: true, equals: compareStructural },
    );
    return () => {
      stopFollowing();
      // Read only now, so this ends the latest watch and not the first.
      stopWatch?.();
    };
  }

  get linkedThreadId(): string | null {
    const { linkedThreads } = this;
    // No row and two rows both give null, so a plan that two threads share has neither a control
    // nor an entry to unlink it.
    return linkedThreads.length === 1 ? String(linkedThreads[0]?.id) : null;
  }

  /** Follows the file: what is typed there moves it once it is saved. */
  @computed get planControlMode(): PlanControlMode {
    const { content, linkedThreadId } = this;
    const markdown = content.loadState === "loaded" ? content.savedText : content.text;
    return planControlMode({
      ...planChecklistProgress(markdown),
      hasLinkedThread: linkedThreadId !== null,
      streaming: this.isStreaming,
    });
  }

  get showPlanControl(): boolean {
    // Unsaved changes hide the control, since the mode may not match what is typed.
    return !this.content.isDirty && /^(start|continue)$/.test(this.planControlMode);
  }

  get menuActions(): FileMenuAction[] {
    return this.linkedThreadId ? [{ id: "unlink-plan", label: t`Unlink from thread` }] : [];
  }

  async runPlan(): Promise<void> {
    const { containerId, filePath } = this.content;
    const mode = this.planControlMode;
    // Opening the tab comes last in the chain, because it is visible to the user and must not
    // happen when the control doesn't apply.
    const tab = containerId && this.showPlanControl && this.openLinkedThread();
    if (!tab) return;
    const isOpen = () => tab.content?.display.contentLoad.composerVisible ?? false;
    // Running out of time rejects, which is swallowed here. The check of isOpen below then ends
    // the run.
    await when(isOpen, { timeout: openingLimitMs }).catch(() => {});
    // It may have been pressed twice.
    if (!tab.content || !isOpen() || this.planControlMode !== mode) return;
    // Set before the prompt, because with "start" runPlan sends the message at once.
    tab.threadMode.setMode(tab.threadId, "work");
    runPlan(tab.content.composer, mode, { containerDriveItemId: containerId, filePath });
  }

  openLinkedThread(): ThreadTab | null {
    const { linkedThreadId, runtime } = this;
    if (!linkedThreadId) return null;
    return runtime.panes.navigation.openResource({ config: threadTabConfig(linkedThreadId) });
  }

  unlinkFromThread() {
    if (this.linkedThreadId) unlinkPlan(this.runtime, this.linkedThreadId);
  }

  /** The thread's own tab knows of a message that has just been sent. */
  private get isStreaming(): boolean {
    const [thread] = this.linkedThreads;
    const tabs = this.runtime.panes.all.map((pane) => pane.tabs.getThreadTab(String(thread?.id)));
    return (
      isAtWork(thread?.status) ||
      tabs.some((tab) => tab?.content?.display.turnStatus.isAnyStreaming)
    );
  }
}
