import type { TabLifecycleConfig } from "./lifecycle-config.ts";
import type { MemoryPressureLevel } from "./memory-pressure-store.ts";
import type { TabLifecycleSubject } from "./tab-lifecycle-subject.ts";
import type { TabBlockingSignal, TabLifecycleKind, TabRest } from "./tab-signals.ts";

/** What speaks for or against rest, beside the tabs themselves. */
export interface LifecycleSurroundings {
  now: number;
  config: TabLifecycleConfig;
  enabled: Record<TabLifecycleKind, boolean>;
  /** How much the system lacks memory, whoever has taken it. */
  memoryLevel: MemoryPressureLevel;
  activeIds: ReadonlySet<string>;
  streamingThreadIds: ReadonlySet<string>;
  /** The agent uses it at this moment. */
  isAiBusy(subject: TabLifecycleSubject): boolean;
  /** A thread that streams has used it, and may do so again. */
  isUsedByThread(subject: TabLifecycleSubject): boolean;
}

export interface LifecycleDecision {
  at: number;
  freezeIds: string[];
  discardIds: string[];
  /** By the ids of tabs, as are the next. */
  blockedFreeze: Record<string, TabBlockingSignal[]>;
  blockedDiscard: Record<string, TabBlockingSignal[]>;
}

/** When two tabs differ by more, the larger one goes first; else the one unseen for longer. */
const memoryGapKB = 250_000;

export function lifecycleBlockingReasons(
  subject: TabLifecycleSubject,
  rest: TabRest,
  surroundings: LifecycleSurroundings,
): TabBlockingSignal[] {
  const { activeIds, config, enabled, isAiBusy, isUsedByThread } = surroundings;
  const { memoryLevel, now, streamingThreadIds } = surroundings;
  const reasons = new Set<TabBlockingSignal>();
  if (!enabled[subject.kind]) reasons.add("kind-disabled");
  if (activeIds.has(subject.id)) reasons.add("visible");
  const wasJustSeen = now - subject.lastVisibleAt < config.recentlyVisibleMs;
  if (rest === "discard" && wasJustSeen && memoryLevel !== "critical")
    reasons.add("recently-visible");
  const isSpared = subject.hasBeenDiscarded && memoryLevel === "none";
  if (rest === "discard" && isSpared) reasons.add("already-discarded");
  if (isAiBusy(subject)) reasons.add("ai-using");
  for (const reason of subject.blockingReasons(rest, now)) reasons.add(reason);
  const isStreaming = streamingThreadIds.has(subject.threadId ?? "") || isUsedByThread(subject);
  if (rest === "discard" && isStreaming) reasons.add("streaming-thread");
  return [...reasons];
}

/** Which tabs are to stand still, and which are to give their memory back. One may be both, in this order. */
export function decideTabLifecycle(
  subjects: readonly TabLifecycleSubject[],
  surroundings: LifecycleSurroundings,
): LifecycleDecision {
  const { config, memoryLevel, now } = surroundings;
  const live = subjects.filter(({ state }) => state === "live");
  const loaded = subjects.filter(({ state }) => state === "live" || state === "frozen");
  const reasonsFor = (rest: TabRest, of: readonly TabLifecycleSubject[]) =>
    Object.fromEntries(
      of.map((subject) => [subject.id, lifecycleBlockingReasons(subject, rest, surroundings)]),
    );
  const blockedFreeze = reasonsFor("freeze", live);
  const blockedDiscard = reasonsFor("discard", loaded);
  const isUnseenFor = (ms: number) => (subject: TabLifecycleSubject) =>
    now - subject.lastVisibleAt >= ms;

  const freezable = live.filter(({ id }) => blockedFreeze[id]?.length === 0);
  const sizes = new Map(
    loaded.map((subject) => [subject, subject.collectSignals().estimatedMemoryKB]),
  );
  const sizeOf = (subject: TabLifecycleSubject) => sizes.get(subject) ?? 0;
  // Tabs that have gone once stay, and would push out all others.
  const counted = loaded.filter(({ hasBeenDiscarded }) => !hasBeenDiscarded);
  const byWorth = (a: TabLifecycleSubject, b: TabLifecycleSubject) => {
    const difference = sizeOf(b) - sizeOf(a);
    return Math.abs(difference) > memoryGapKB ? difference : a.lastVisibleAt - b.lastVisibleAt;
  };
  const free = loaded.filter(({ id }) => blockedDiscard[id]?.length === 0);
  const discardable = free.filter(({ hasBeenDiscarded }) => !hasBeenDiscarded);
  const inOrder = discardable.toSorted(byWorth);
  const chosen = new Set<TabLifecycleSubject>();

  // A tab that stands still keeps its memory.
  let totalKB = counted.reduce((sum, subject) => sum + sizeOf(subject), 0);
  for (const subject of inOrder) {
    if (totalKB <= config.memoryPressureKB) break;
    chosen.add(subject);
    totalKB -= sizeOf(subject);
  }
  const excess = Math.max(0, counted.length - config.warmPoolSize);
  for (const subject of inOrder.filter((each) => !chosen.has(each)).slice(0, excess))
    chosen.add(subject);
  for (const subject of discardable.filter(isUnseenFor(config.discardIdleMs))) chosen.add(subject);
  if (memoryLevel !== "none") {
    const left = free.filter((each) => !chosen.has(each));
    const [longestUnseen, ...others] = left.toSorted((a, b) => a.lastVisibleAt - b.lastVisibleAt);
    // One stays, as people go back and forth between two tabs.
    if (longestUnseen && others.length > 0) chosen.add(longestUnseen);
  }

  const idsOf = (of: Iterable<TabLifecycleSubject>) => Array.from(of, ({ id }) => id);
  return {
    at: now,
    freezeIds: idsOf(freezable.filter(isUnseenFor(config.freezeIdleMs))),
    discardIds: idsOf(chosen),
    blockedFreeze,
    blockedDiscard,
  };
}
