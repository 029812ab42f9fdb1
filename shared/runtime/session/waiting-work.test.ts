/*
 * Runs sendWaitingWork against a faked upload queue and checks which messages and changes it
 * reports as left. Each case lists the successive answers of the database, and fake timers let the
 * waiting end at once.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SqlRow } from "../../sync/engine.ts";
import { testRuntime } from "../testing.ts";
import { sendWaitingWork } from "./waiting-work.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const row = (name: string, id: string, thread_id: string | null = null) => ({
  name,
  id,
  thread_id,
});
/**
 * One sent message as the queue holds it: its own row, a segment, and its thread. Together they
 * count as one message and no change.
 */
const message = [row("messages", "m", "t"), row("segments", "s"), row("threads", "t")];

test.each<[string, SqlRow[][], { messages: number; changes: number }]>([
  ["all that leaves within its time", [message, message, []], { messages: 0, changes: 0 }],
  ["a message, whose rows count as one", [message], { messages: 1, changes: 0 }],
  [
    "a renamed chat and a read mark",
    [[row("threads", "t"), row("thread_user_state", "u")]],
    { messages: 0, changes: 1 },
  ],
  [
    "what a slow line still has",
    [[...message, row("bookmarks", "b")], message],
    { messages: 1, changes: 0 },
  ],
])("what is lost with a log-out: %s", async (_, queue, expected) => {
  // Once the listed answers are used up, the last repeats, like a queue that has stopped moving.
  const getAll = vi.fn(async () => queue.shift() ?? last);
  const last = queue.at(-1) ?? [];
  const retryConnection = vi.fn();
  const runtime = testRuntime({ db: { getAll }, syncStatus: { isPausing: true, retryConnection } });
  const sending = sendWaitingWork(runtime, "anna");
  // The call is not awaited before this, since its waits end only when the fake clock moves.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await sending).toEqual(expected);
  expect(retryConnection).toHaveBeenCalledOnce();
});
