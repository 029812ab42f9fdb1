/*
 * Runs the lifecycle manager over tabs without content and checks which of them get frozen,
 * suspended, kept or brought back. startLifecycle registers s0, s1 and so on, where s0 has been
 * unseen for longest, so the expected ids show the order of choice. Each test sets signals on the
 * subjects or memory pressure on the runtime, then runs a tick or moves the faked clock, and reads
 * the states. Signals must be set before the tick that is to heed them.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { replaceMembers } from "../../../testing.ts";
import { startPanes, startStrip } from "../../panes/testing.ts";
import { tabLifecycleConfig } from "./lifecycle-config.ts";
import { startLifecycle, TestSubject } from "./testing.ts";

const minuteMs = 60_000;

// Faked before a test builds its manager, so that the clock and the periodic ticks move only when
// the test moves them.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("only so many tabs stay loaded, and those unseen for longest go first", async () => {
  const { lifecycle, subjects, idsOf } = startLifecycle(startPanes(), 22);
  const [first, second] = subjects;
  // Of 22 tabs two have to go. s0 would be first, but its form input blocks it, so the turn passes
  // to s1 and s2. That s1 is already frozen does not spare it.
  if (first) first.signals = { ...first.signals, hasFormInput: true };
  await second?.freeze();
  await lifecycle.tick();
  expect(idsOf("suspended")).toEqual(["s1", "s2"]);
  expect(lifecycle.snapshot().subjects[0]?.blockedDiscard).toEqual(["has-form-input"]);
});

test("tabs that have gone once push out no others", async () => {
  const { lifecycle, subjects, idsOf } = startLifecycle(startPanes(), 40);
  for (const subject of subjects.slice(0, 39)) {
    subject.hasBeenDiscarded = true;
    // 39 tabs of 200,000 KB make 7,800,000 KB, far above the total at which the memory test below
    // unloads a tab. Still s39, the only one that has not gone before, stays.
    subject.signals = { ...subject.signals, estimatedMemoryKB: 200_000 };
  }
  await lifecycle.tick();
  expect(idsOf("suspended")).toEqual([]);
});

test("a tab that objects stays, and is asked last", async () => {
  const { lifecycle, subjects, idsOf } = startLifecycle(startPanes(), 21);
  const [first] = subjects as [TestSubject];
  // One tab is too many here, and s0 is the oldest. Its objection holds against the tick, and no
  // other tab goes in its place, but forceDiscard overrides it.
  first.objectsToGo = async () => true;
  await lifecycle.tick();
  expect(idsOf("suspended")).toEqual([]);
  expect(await lifecycle.forceDiscard(first.id)).toBe(true);
});

test("too much memory is given back, the largest tabs first", async () => {
  const { lifecycle, subjects, idsOf } = startLifecycle(startPanes(), 4);
  // Together 4,320,000 KB. s0 is the largest but audible, so s3 goes as the largest of the rest.
  // That leaves 3,920,000 KB, and the two small ones stay.
  for (const [place, estimatedMemoryKB] of [3_700_000, 100_000, 120_000, 400_000].entries()) {
    const subject = subjects[place] as TestSubject;
    subject.signals = { ...subject.signals, estimatedMemoryKB, isAudible: place === 0 };
  }
  await lifecycle.tick();
  expect(idsOf("suspended")).toEqual(["s3"]);
});

test("while the system lacks memory, the tab unseen for longest goes each time, also once more", async () => {
  const started = startPanes();
  const { lifecycle, subjects, idsOf } = startLifecycle(started, 4);
  const [first, second] = subjects as [TestSubject, TestSubject];
  first.hasBeenDiscarded = true;
  second.signals = { ...second.signals, hasFormInput: true };
  await lifecycle.tick();
  replaceMembers(started.runtime, { memoryPressure: { level: "moderate" } });
  // One tab goes per tick: s0 although it has gone before, then s2, because form input blocks s1.
  // The third tick takes nothing more.
  for (const gone of [["s0"], ["s0", "s2"], ["s0", "s2"]]) {
    await lifecycle.tick();
    expect(idsOf("suspended")).toEqual(gone);
  }
});

test("a tab that was just left stays loaded, unless memory runs out", async () => {
  const started = startStrip("AB");
  const { runtime, tabs, id } = started;
  const { lifecycle, subjects, idsOf } = startLifecycle(started, 3);
  // Spreads the imported config, not the active one, so that the recentlyVisibleMs of 0 from
  // startLifecycle no longer applies.
  lifecycle.setConfig({ ...tabLifecycleConfig, warmPoolSize: 1 });
  // Not among the subjects of startLifecycle, so idsOf does not see it and its state is checked
  // apart.
  const left = new TestSubject(runtime, id("B"));
  lifecycle.registerSubject(left);
  // The machine has slept with it in view.
  vi.setSystemTime(Date.now() + 60 * minuteMs);
  // Without this the three would have been unseen for over an hour, and moderate pressure could
  // take them for their age alone.
  for (const subject of subjects) subject.markVisible();
  tabs.setActiveTab(id("A"));
  replaceMembers(runtime, { memoryPressure: { level: "moderate" } });
  await lifecycle.tick();
  expect([idsOf("suspended"), left.state]).toEqual([[], "live"]);
  replaceMembers(runtime, { memoryPressure: { level: "critical" } });
  await lifecycle.tick();
  expect([idsOf("suspended"), left.state]).toEqual([["s0", "s1", "s2"], "live"]);
});

test("a tab stands still after a while, goes later, and comes back once for all", async () => {
  const { lifecycle, subjects } = startLifecycle(startPanes(), 1);
  const [subject] = subjects as [TestSubject];
  // The waits add up: 4 minutes, then 5 and one tick interval, then 30 and one tick interval. The
  // async form also lets the promises of each tick settle before the state is read.
  const stateAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    return subject.state;
  };
  expect(await stateAfter(4 * minuteMs)).toBe("live");
  expect(await stateAfter(minuteMs + tabLifecycleConfig.tickIntervalMs)).toBe("frozen");
  expect(await stateAfter(25 * minuteMs)).toBe("suspended");
  expect(await lifecycle.maybeRestore(subject.id)).toBe(true);
  expect(subject.state).toBe("live");
  // Long enough to be suspended again, but a tab that has gone once is only frozen.
  expect(await stateAfter(60 * minuteMs)).toBe("frozen");

  // An ordinary restore leaves a crashed tab as it is; recoverCrashed has to be called for it.
  subject.markCrashed();
  expect([await lifecycle.maybeRestore(subject.id), subject.state]).toEqual([false, "crashed"]);
  expect([await lifecycle.recoverCrashed(subject.id), subject.state]).toEqual([true, "live"]);
});

test.each(["freeze", "discard"] as const)(
  "a tab that is shown on its way to %s ends up alive",
  async (rest) => {
    const { lifecycle, subjects } = startLifecycle(startPanes(), 1);
    const [subject] = subjects as [TestSubject];
    let goOn = () => {};
    // Holds the step open until goOn is called, so that the tab can be shown in the middle of it.
    subject.work = () => new Promise((resolve) => (goOn = resolve));
    // The method is taken off its object here, hence the call with lifecycle as its this below.
    const force = () => (rest === "freeze" ? lifecycle.forceFreeze : lifecycle.forceDiscard);
    const resting = force().call(lifecycle, subject.id);
    await Promise.resolve();
    // A second request is refused while the first is still under way.
    expect(await force().call(lifecycle, subject.id)).toBe(false);
    const back = lifecycle.maybeRestore(subject.id);
    // Steps that follow must not wait on a new promise, which nobody would resolve. goOn still
    // releases the first one.
    subject.work = async () => {};
    goOn();
    await Promise.all([resting, back]);
    expect([subject.state, subject.hasBeenDiscarded]).toEqual(["live", false]);
  },
);

test("what the agent uses stays loaded, also between its calls", async () => {
  const started = startPanes();
  const streaming = vi.spyOn(started.panes, "streamingThreadIds", "get");
  const { lifecycle, subjects } = startLifecycle(started, 1);
  const { id } = subjects[0] as TestSubject;
  const reasons = () => lifecycle.blockingReasons(id, "discard");
  streaming.mockReturnValue(new Set(["t"]));
  // Busy marks are counted: after two marks and one clear the tab is still in use, and only the
  // second clear frees it.
  for (let call = 0; call < 2; call++) lifecycle.markAiBusy(id);
  lifecycle.associateTabWithThread(id, "t");
  lifecycle.clearAiBusy(id);
  expect(reasons()).toEqual(["ai-using", "streaming-thread"]);
  lifecycle.clearAiBusy(id);
  expect(reasons()).toEqual(["streaming-thread"]);
  streaming.mockReturnValue(new Set());
  // A tick that finds the thread no longer streaming drops its tie to the tab, so the same thread
  // streaming again blocks nothing.
  await lifecycle.tick();
  streaming.mockReturnValue(new Set(["t"]));
  expect(reasons()).toEqual([]);
});

test("a pinned tab and the one in view are never unloaded", async () => {
  const started = startStrip("AB");
  const { runtime, tabs, id } = started;
  const { lifecycle } = startLifecycle(started, 0);
  for (const letter of "AB") lifecycle.registerSubject(new TestSubject(runtime, id(letter)));
  // Pinned after its subject was registered: the reasons are worked out when asked for, not kept
  // from registration.
  tabs.pinTab(id("A"));
  const reasons = (letter: string) => lifecycle.blockingReasons(id(letter), "discard");
  expect([reasons("A"), reasons("B")]).toEqual([["pinned"], ["visible"]]);
});
