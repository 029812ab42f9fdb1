/*
 * Checks which body a thread shows while its messages are on their way, first through the bare
 * decision, then through a real `Thread` on a test runtime. The decision gets a few changed facts
 * over a base that yields "empty". The other two tests must call `setup`, since the delays run
 * only from there, and they move fake time by hand.
 */
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { testRuntime } from "../../../testing.ts";
import { Thread } from "../thread.ts";
import { type BodyFacts, bodyViewFor } from "./content-load.ts";
import { said, turnOf } from "./testing.ts";

const settled: BodyFacts = {
  hasRows: false,
  hydrated: true,
  preloadedEmpty: false,
  emptyStateReady: true,
  hasServerContent: false,
  hasHistory: false,
  newestPageStatus: null,
  connected: true,
  connecting: false,
  hasSynced: true,
  delayPassed: false,
};

// Rows four and five differ in `hasHistory`: an empty listing settles the matter even before the
// sync, unless something else speaks of messages. In the last two, an error counts as "failed"
// only with server content.
test.each<[Partial<BodyFacts>, string]>([
  [{}, "empty"],
  [{ hydrated: false }, "blank"],
  [{ hasSynced: false }, "blank"],
  [{ hasSynced: false, hydrated: false, preloadedEmpty: true }, "empty"],
  [{ preloadedEmpty: true, hasHistory: true, delayPassed: true }, "loading"],
  [{ hasServerContent: true, newestPageStatus: "error" }, "failed"],
  [{ hasHistory: true, newestPageStatus: "error" }, "blank"],
])("chooses the body for %j", (facts, expected) => {
  expect(bodyViewFor({ ...settled, ...facts })).toBe(expected);
});

test.each([
  ["has_messages", true],
  ["unknown", false],
] as const)(
  "until the messages of a thread that is known as %s have come, its composer is there: %s",
  (state, isReady) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const syncStatus = { connected: true, connecting: false, hasSynced: true, downloading: false };
    const list = { contentState: () => state } as never;
    const { contentLoad } = new Thread(
      () => "thread",
      testRuntime({ syncStatus, thread: { list } }),
    ).display;
    onTestFinished(contentLoad.setup());
    // The first round looks at time zero. Its 3000 ms use up the loading delay, so the second
    // round finds "loading".
    for (const bodyView of ["blank", "loading"]) {
      expect(contentLoad).toMatchObject({ bodyView, composerVisible: false });
      expect(contentLoad.composerReady).toBe(isReady);
      vi.advanceTimersByTime(3000);
    }
    // Known history alone must not keep the composer ready once the view is "failed".
    vi.spyOn(contentLoad, "bodyView", "get").mockReturnValue("failed");
    expect(contentLoad.composerReady).toBe(false);
  },
);

test("tells of loading, a lost line and catching up only when they last", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const syncStatus = observable({
    connected: true,
    connecting: false,
    hasSynced: true,
    downloading: true,
  });
  const thread = new Thread(() => "thread", testRuntime({ syncStatus }));
  const { contentLoad } = thread.display;
  onTestFinished(contentLoad.setup());
  const viewAfter = (ms: number, connected: boolean) => {
    runInAction(() => Object.assign(syncStatus, { connected }));
    vi.advanceTimersByTime(ms);
    return contentLoad.bodyView;
  };
  expect(viewAfter(2999, true)).toBe("blank");
  // The line goes at 2999 ms and is looked at 2499 ms later: the loading delay has passed, but the
  // loss is 1 ms too short to count.
  expect(viewAfter(2499, false)).toBe("loading");
  expect(viewAfter(5000, true)).toBe("loading");
  expect(viewAfter(2500, false)).toBe("offline");
  expect(viewAfter(2500, true)).toBe("loading");

  thread.view.setCanonicalRows(turnOf(1, [said("Hello")]));
  expect([viewAfter(1999, true), contentLoad.isCatchingUp]).toEqual(["thread", false]);
  vi.advanceTimersByTime(1);
  expect(contentLoad.isCatchingUp).toBe(true);
  // Catching up follows the line as it is, without the 2500 ms of grace, so it ends at once.
  viewAfter(0, false);
  expect(contentLoad.isCatchingUp).toBe(false);
});
