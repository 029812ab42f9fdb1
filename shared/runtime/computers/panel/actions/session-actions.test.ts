/*
 * Checks how live sessions are started and waited for, against a test panel whose service answers
 * with whatever the given function returns. The waiting cases run on fake timers and in another
 * language, and both are put back after each test.
 */
import { afterEach, expect, test, vi } from "vitest";
import { activateLocale } from "../../../../locale/catalogs.ts";
import { liveSessionNotReady } from "../../../../types/failure-codes.ts";
import { openTestPanel } from "../testing.ts";

afterEach(async () => {
  vi.useRealTimers();
  await activateLocale("en");
});

test("one live session at a time is started on a computer, and listed at once", async () => {
  const session = { sessionId: "s", display: ":1", url: "/screen", canClose: false };
  const { panel, requests, runtime } = await openTestPanel(() => session);
  const { sessions } = panel.actions;
  const start = () => sessions.createLiveSession("c");
  // The first call notes "c" before it awaits anything, so the second, made in the same turn,
  // finds it there and answers null without a request.
  expect(await Promise.all([start(), start()])).toEqual([session, null]);
  expect(requests).toEqual(["POST /spaces/home/computers/c/live-sessions"]);
  expect(sessions.isLiveSessionCreateInFlight("c")).toBe(false);
  const [table, row] = vi.mocked(runtime.db.update).mock.calls[0] ?? [];
  expect([table, row]).toMatchObject(["live_sessions", { display: ":1", can_close: 0 }]);
});

test.each([
  { answers: [liveSessionNotReady, "/screen"], outcome: "/screen" },
  { answers: [liveSessionNotReady], outcome: liveSessionNotReady },
  { answers: [""], outcome: "nothing" },
  { answers: ["Gone", "/screen"], outcome: "Gone" },
])("waits for a live session that answers $answers: $outcome", async ({ answers, outcome }) => {
  // Where a text is translated, it is known all the same.
  await activateLocale("de");
  const { panel } = await openTestPanel(() => {
    // The last answer stays in the list and is repeated for as long as the code keeps asking. An
    // empty one counts as a session without an address, not as a refusal.
    const answer = answers.length > 1 ? answers.shift() : answers[0];
    const isRefusal = answer && !answer.startsWith("/");
    if (isRefusal) return Response.json({ error: answer }, { status: 409 });
    return { sessionId: "s", url: answer };
  });
  vi.useFakeTimers();
  // Both handlers are attached before the clock moves, so a rejection during the advance is
  // already handled.
  const found = panel.actions.sessions.waitForLiveSession("c", "s").then(
    (session) => session?.url ?? "nothing",
    (error) => error.code,
  );
  // With the default limits the last ask comes at 15,000 ms and the wait gives up at 15,500, so
  // 16,000 is enough for each case to settle.
  await vi.advanceTimersByTimeAsync(16_000);
  expect(await found).toBe(outcome);
});
