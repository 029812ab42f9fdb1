import { action, compareStructural, observable, reaction } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import { type Disposer, Disposers } from "../../../ground/stores/disposers.ts";
import { Listeners } from "../../../ground/stores/listeners.ts";
import { AiBusyTracker } from "./ai-busy-tracker.ts";
import {
  decideTabLifecycle,
  type LifecycleDecision,
  type LifecycleSurroundings,
  lifecycleBlockingReasons,
} from "./decide-tab-lifecycle.ts";
import { type TabLifecycleConfig, tabLifecycleConfig } from "./lifecycle-config.ts";
import type { TabLifecycleSubject } from "./tab-lifecycle-subject.ts";
import type { TabBlockingSignal, TabLifecycleKind, TabRest } from "./tab-signals.ts";
import { ThreadTabRegistrar } from "./thread-tab-registrar.ts";

type Transition = TabRest | "unfreeze" | "restore";

export interface TabLifecycleEvent {
  type: "discarded" | "restored" | "frozen" | "unfrozen" | "restore-failed" | "crashed";
  subjectId: string;
  /** Of a failure. */
  reason?: string;
}

const transitions = {
  freeze: { state: "frozen", event: "frozen" },
  unfreeze: { state: "live", event: "unfrozen" },
  discard: { state: "suspended", event: "discarded" },
  restore: { state: "live", event: "restored" },
} as const;

/** Keeps open tabs cheap: those that nobody has looked at for a while stand still, then give their memory back. */
export class TabLifecycleManager {
  readonly subjects = observable.map<string, TabLifecycleSubject>([], { deep: false });
  readonly events = new Listeners<TabLifecycleEvent>();
  lastDecision: LifecycleDecision | null = null;
  private readonly aiUse = new AiBusyTracker();
  private readonly enabled = { browser: true, thread: true };
  private readonly underWay = new Map<string, { transition: Transition; end: Promise<boolean> }>();
  private config = tabLifecycleConfig;
  private readonly timer = setInterval(() => void this.tick(), this.config.tickIntervalMs);
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.disposers.add(new ThreadTabRegistrar(runtime, this).follow(), this.followActiveTabs());
  }

  /** Where there are any, which no other client downloads the code for. */
  async followWebPages(): Promise<void> {
    if (!this.runtime.canBrowse) return;
    const { followWebPages } = await import("../../../browser/lifecycle/page-registrar.ts");
    this.disposers.add(followWebPages(this.runtime, this));
  }

  close() {
    clearInterval(this.timer);
    this.disposers.dispose();
    for (const id of [...this.subjects.keys()]) this.unregisterSubject(id);
  }

  get activeConfig(): TabLifecycleConfig {
    return this.config;
  }

  setConfig(config: TabLifecycleConfig) {
    this.config = config;
  }

  setKindEnabled(kind: TabLifecycleKind, isEnabled: boolean) {
    this.enabled[kind] = isEnabled;
  }

  @action registerSubject(subject: TabLifecycleSubject) {
    if (!this.subjects.has(subject.id)) this.subjects.set(subject.id, subject);
  }

  @action unregisterSubject(id: string) {
    this.subjects.get(id)?.destroy();
    this.subjects.delete(id);
  }

  getSubject(id: string): TabLifecycleSubject | undefined {
    return this.subjects.get(id);
  }

  /** Brings a tab back that rests, or is on its way there. Answers whether there was something to do. */
  async maybeRestore(id: string): Promise<boolean> {
    const subject = this.subjects.get(id);
    if (!subject) return false;
    subject.isRecalled = true;
    await this.underWay.get(id)?.end;
    if (subject.state === "frozen") return this.run(subject, "unfreeze");
    return subject.state === "suspended" && this.run(subject, "restore");
  }

  /** Its process has ended, or it is there again. */
  noteCrash(id: string, isCrashed: boolean) {
    const subject = this.subjects.get(id);
    if (!isCrashed) return subject?.markRecovered();
    subject?.markCrashed();
    this.events.send({ type: "crashed", subjectId: id });
  }

  /** For the button that stands in the place of the page. */
  async recoverCrashed(id: string): Promise<boolean> {
    const subject = this.subjects.get(id);
    return subject?.state === "crashed" && this.run(subject, "restore");
  }

  async forceFreeze(id: string): Promise<boolean> {
    const subject = this.subjects.get(id);
    return subject !== undefined && this.run(subject, "freeze");
  }

  async forceDiscard(id: string): Promise<boolean> {
    // It may just be put to rest, which comes first.
    const running = this.underWay.get(id);
    if (running?.transition === "freeze") await running.end;
    const subject = this.subjects.get(id);
    return subject !== undefined && this.run(subject, "discard");
  }

  /** Null for a tab that is not open. */
  blockingReasons(id: string, rest: TabRest): TabBlockingSignal[] | null {
    const subject = this.subjects.get(id);
    return subject ? lifecycleBlockingReasons(subject, rest, this.surroundings) : null;
  }

  /** For a window that may close before those who type in it pause. */
  async keepTyped(): Promise<void> {
    const subjects = [...this.subjects.values()];
    await Promise.all(subjects.map((subject) => subject.keepTyped().catch(() => {})));
  }

  async tick(): Promise<void> {
    const subjects = [...this.subjects.values()];
    const loaded = subjects.filter(({ state }) => state === "live" || state === "frozen");
    await Promise.all(loaded.map((subject) => subject.refreshSignals().catch(() => {})));
    const { surroundings } = this;
    for (const id of surroundings.activeIds) this.subjects.get(id)?.markVisible();
    this.aiUse.forgetThreadsBut(surroundings.streamingThreadIds);
    this.lastDecision = decideTabLifecycle([...this.subjects.values()], surroundings);
    const { freezeIds, discardIds } = this.lastDecision;
    await Promise.all(freezeIds.map((id) => this.rest(id, "freeze")));
    await Promise.all(discardIds.map((id) => this.rest(id, "discard")));
  }

  /** For whoever looks into the running program. */
  snapshot() {
    const { config, enabled, lastDecision } = this;
    const subjects = Array.from(this.subjects.values(), (subject) => {
      const { id, kind, threadId, state, lastVisibleAt, lastTransitionAt } = subject;
      const { pinned, hasBeenDiscarded } = subject;
      return {
        ...{ id, kind, threadId, state, lastVisibleAt, lastTransitionAt, pinned, hasBeenDiscarded },
        signals: subject.collectSignals(),
        blockedDiscard: lastDecision?.blockedDiscard[id],
        blockedFreeze: lastDecision?.blockedFreeze[id],
      };
    });
    return { config: { ...config }, flags: { ...enabled }, subjects, lastDecision };
  }

  // ---- what the agent uses

  markAiBusy(tabId: string) {
    this.aiUse.markAiBusy(tabId);
  }

  clearAiBusy(tabId: string) {
    this.aiUse.clearAiBusy(tabId);
  }

  associateTabWithThread(tabId: string, threadId: string) {
    this.aiUse.associateTabWithThread(tabId, threadId);
  }

  isUsedByAgent(id: string): boolean {
    const subject = this.subjects.get(id);
    const { isAiBusy, isUsedByThread } = this.surroundings;
    return subject !== undefined && (isAiBusy(subject) || isUsedByThread(subject));
  }

  /** The first check comes at once. */
  private followActiveTabs(): Disposer {
    const { panes } = this.runtime;
    return reaction(
      () => [...panes.activeSubjectIds],
      (ids, leftIds = []) => {
        // The last check may be long ago, as after a night's sleep.
        for (const id of leftIds) this.subjects.get(id)?.markVisible();
        for (const id of ids) {
          this.subjects.get(id)?.markVisible();
          void this.maybeRestore(id);
        }
        void this.tick();
      },
      { equals: compareStructural, fireImmediately: true },
    );
  }

  private get surroundings(): LifecycleSurroundings {
    const { aiUse, config, enabled } = this;
    const { memoryPressure, panes } = this.runtime;
    const { activeSubjectIds: activeIds, streamingThreadIds } = panes;
    // An ordinary browser tells nothing of it.
    const { level: memoryLevel = "none" } = memoryPressure;
    return {
      ...{ now: Date.now(), config, enabled, activeIds, memoryLevel, streamingThreadIds },
      isAiBusy: ({ names }) => names.some((name) => aiUse.isAiBusy(name)),
      isUsedByThread: ({ names }) => names.some((name) => aiUse.isUsedBy(name, streamingThreadIds)),
    };
  }

  /** The user or the agent may have come back to the tab since that was decided. */
  private async rest(id: string, rest: TabRest): Promise<void> {
    const subject = this.subjects.get(id);
    const mayRest = () => this.blockingReasons(id, rest)?.length === 0;
    if (!subject || !mayRest()) return;
    if (rest === "discard" && ((await subject.objectsToGo()) || !mayRest())) return;
    await this.run(subject, rest);
  }

  /** One at a time for each tab; whoever comes second is refused. */
  private async run(subject: TabLifecycleSubject, transition: Transition): Promise<boolean> {
    const { id } = subject;
    if (this.underWay.has(id)) return false;
    subject.isRecalled = false;
    const end = this.carryOut(subject, transition).finally(() => this.underWay.delete(id));
    this.underWay.set(id, { transition, end });
    const hasSucceeded = await end;
    // Nobody would bring back a tab that is in view.
    if (hasSucceeded && this.runtime.panes.activeSubjectIds.has(id)) void this.maybeRestore(id);
    return hasSucceeded;
  }

  private async carryOut(subject: TabLifecycleSubject, transition: Transition): Promise<boolean> {
    const { id: subjectId, hasNativeView, state } = subject;
    const isForRest = transition === "freeze" || transition === "discard";
    // What stands still looks as it did when it was photographed last.
    if (isForRest && hasNativeView && state === "live")
      await this.runtime.tabs.snapshots.forceLastFrame(subjectId).catch(() => null);
    if (isForRest && subject.isRecalled) return false;
    const { event, state: wanted } = transitions[transition];
    try {
      await subject[transition]();
    } catch (error) {
      const type = transition === "restore" ? "restore-failed" : "crashed";
      this.events.send({ type, subjectId, reason: String(error) });
      return false;
    }
    if (subject.state !== wanted) return false;
    this.events.send({ type: event, subjectId });
    return true;
  }
}
