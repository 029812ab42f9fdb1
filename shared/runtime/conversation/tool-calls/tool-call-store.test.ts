/*
 * Tests the stores of tool calls through a real thread with a fake runtime, so that creation,
 * replacement and removal go through the thread's own map. Fake timers drive the release delay and
 * the countdown of questions. The other tests feed segments in and check what a row would show:
 * its body, its assignee, its automation card or its live view.
 */
import { autorun } from "mobx";
import { afterEach, expect, test, vi } from "vitest";
import type { RequiredAction } from "../../../types/chat.ts";
import { type FakeStores, testRuntime } from "../../testing.ts";
import type { ToolCallSegment } from "../thread/records/segments.ts";
import { Thread } from "../thread/thread.ts";
import { automationDetailsFor } from "./cards/automation-details.ts";
import { ChildThreadToolCallStore } from "./create-tool-call-store.ts";

afterEach(() => {
  // Fake time and a stubbed `location` would otherwise leak into the next test.
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function call(fields: Partial<ToolCallSegment> = {}): ToolCallSegment {
  return { type: "tool_call", id: "1", name: "git", input: {}, status: "success", ...fields };
}

function asking(question: Partial<RequiredAction>): ToolCallSegment {
  // The cast lets a test name just the fields of the question that matter to it.
  return call({ status: "awaiting_action", meta: { requiredAction: question as RequiredAction } });
}

function openThread(fakes?: FakeStores) {
  const { operations } = new Thread(() => "t", testRuntime(fakes));
  return {
    operations,
    // Goes by the segment's id, so a second call with the same id can give back the same store or
    // replace it.
    storeOf: (tc: ToolCallSegment) => operations.getOrCreateToolStore(tc.id, tc),
  };
}

test("a store outlives its last row by five seconds, and never removes its successor", () => {
  vi.useFakeTimers();
  const { operations, storeOf } = openThread();
  const store = storeOf(call({ name: "thread" }));
  store.release();
  // One millisecond short of the delay, so the store is still in the map when `retain` calls off
  // its removal.
  vi.advanceTimersByTime(4999);
  store.retain();
  // Well past the first deadline: had the timer survived `retain`, the store would be gone by now.
  vi.advanceTimersByTime(5000);
  expect(storeOf(store.tc)).toBe(store);

  store.release();
  // The same id now names a call of another kind, so the waiting store is replaced before its
  // delay ends.
  const successor = storeOf(call({ name: "thread", input: { action: "create" } }));
  expect(successor).toBeInstanceOf(ChildThreadToolCallStore);
  // The first store's delay passes here, and its successor must stay in the map.
  vi.advanceTimersByTime(5000);
  expect(operations.toolStores.get("1")).toBe(successor);
  // The successor was never retained. Its count stays at zero instead of going below, and the
  // removal starts all the same.
  successor.release();
  vi.advanceTimersByTime(5000);
  expect(operations.toolStores.size).toBe(0);
});

// The cases fix the order of choice: a file edit is a diff unless it failed, a command shows even
// without output, and markdown from `meta` wins over the raw result. An embed needs a full web
// address on another origin, so the page's own origin, a script address and a relative path all
// give no body.
test.each<[Partial<ToolCallSegment>, object]>([
  [{ name: "fs", input: { write: { path: "a" } } }, { kind: "diff" }],
  [
    { name: "fs", input: { action: "write" }, status: "error", errorText: "Error: Full" },
    { kind: "error", text: "Full" },
  ],
  [
    { name: "terminal", input: { run: { command: " ls " } } },
    { kind: "result", text: "", command: "ls" },
  ],
  [
    { meta: { markdown: "# Hi" }, result: "raw" },
    { kind: "markdown", content: "# Hi" },
  ],
  [{ meta: { embedUrl: "https://other.test/a" } }, { kind: "embed", url: "https://other.test/a" }],
  [{ meta: { embedUrl: "https://page.test/a" } }, { kind: "none" }],
  [{ meta: { embedUrl: "javascript:alert(1)" } }, { kind: "none" }],
  [{ meta: { embedUrl: "/a" } }, { kind: "none" }],
])("%j has the body %j", (fields, body) => {
  // Makes `page.test` the page's own origin, which sets the two https addresses apart.
  vi.stubGlobal("location", new URL("https://page.test"));
  expect(openThread().storeOf(call(fields)).bodyView).toEqual(body);
});

test("a question's time runs out while it is watched, counted from when it was first seen", () => {
  vi.useFakeTimers();
  const { operations, storeOf } = openThread();
  const store = storeOf(call({ status: "running" }));
  // A minute passes before the question comes, so a countdown that began with the store would
  // already be over.
  vi.advanceTimersByTime(60_000);
  // The service's clock may be behind this one.
  store.updateSegment(asking({ timeoutMs: 30_000, expiresAt: Date.now() - 60_000 }));
  // The observer matters: a computed value would be cached while watched and stay at 30,000, as
  // the clock is nothing that MobX can track.
  const stop = autorun(() => store.requiredActionRemainingMs);
  vi.advanceTimersByTime(10_000);
  expect(store.requiredActionRemainingMs).toBe(20_000);
  stop();
  // The new store for the same id finds the time of asking in the thread, so 20,000 ms are left
  // and not the full 30,000.
  operations.clearToolStores();
  expect(storeOf(store.tc).requiredActionRemainingMs).toBe(20_000);
  vi.advanceTimersByTime(20_000);
  expect([store.requiredActionRemainingMs, store.requiredActionButtons]).toEqual([0, []]);
});

// A known computer goes by its label, an unknown one by a general phrase even if a user is named
// too, and a user alone by the first eight characters of the id.
test.each([
  [{ computerId: "m" }, "Continue on Laptop"],
  [{ computerId: "gone", userId: "other" }, "Continue on another device"],
  [{ userId: "0123456789" }, "Waiting on 01234567"],
])("a question for %j says %j", (assignee, passiveStatus) => {
  const { storeOf } = openThread({
    computerSettings: { computerLabelMap: new Map([["m", "Laptop"]]) },
  });
  expect(storeOf(asking({ assignee })).requiredActionDisplay).toMatchObject({
    isInteractive: false,
    passiveStatus,
  });
});

test("an automation's card finds it by its name, and a run without a thread leads nowhere", () => {
  const openAutomationReference = vi.fn();
  const automationNameMap = new Map([["a", "Digest"]]);
  const { storeOf } = openThread({ automations: { automationNameMap, openAutomationReference } });
  // The input has no id, so the card must get from `Digest` to `a` through the map of names.
  const input = { action: "update", name: "Digest", schedule: "0 9 * * *" };
  const store = storeOf(call({ name: "automation", input, resultRow: { enabled: false } }));
  expect(automationDetailsFor(store.tc).map(({ value }) => value)).toEqual([
    "Every day at 9:00 AM",
    "Disabled",
  ]);
  store.onRowClick?.();
  expect(openAutomationReference).toHaveBeenCalledWith("a");
  // Here the id is known, yet without a thread the row has nothing to open.
  store.updateSegment(call({ name: "automation", input: { action: "run", id: "a" } }));
  expect([store.automationCard?.title, store.onRowClick]).toEqual(["Ran automation", undefined]);
});

test("a live view learns its session from prose, ends when that is gone, and resumes with a new one", async () => {
  // Fails for the old session, which is how the controller learns that the view has ended.
  const findSession = async (_: string, sessionId: string) => {
    if (sessionId === "new") return { url: "https://view.test", protocol: "iframe" };
    throw new Error(`${sessionId} is gone`);
  };
  const { storeOf } = openThread({
    liveSession: { findSession, startSession: async () => ({ sessionId: "new" }) },
  });
  const create = { name: "desktop", input: { action: "live_session_create", computerId: "m" } };
  const store = storeOf(call({ ...create, status: "running" }));
  // Taken before any session is known. The same object must pick up the id later, since the
  // computer stays the same.
  const controller = store.liveSessionController;
  expect(store.liveSessionTitle).toBe("Starting live view…");

  // The JSON sits in prose, and a string in it holds an escaped quote and a brace. Cutting at the
  // first `}` would lose the `sessionId`.
  store.updateSegment(call({ ...create, result: 'Started {"a":"\\"}","sessionId":"old"} {}.' }));
  expect(controller?.sessionId).toBe("old");
  await controller?.open();
  expect([store.liveSessionTitle, store.liveSessionSubtitle]).toEqual([
    "Live view ended",
    "Resume",
  ]);
  await controller?.resume();
  // Read from the store again, so that this checks the controller a row would get now.
  const { ended, expanded, protocol, url } = store.liveSessionController ?? {};
  expect([ended, expanded, protocol, url]).toEqual([false, true, "iframe", "https://view.test"]);
});
