/*
 * Runs the conversation stream of the client against a test service started for each test, with
 * scripted replies that break off, skip, fall silent, fail or ask a question. A test opens a
 * BareThread, sends a message with a script in its text, moves the service's clock on and waits
 * for the turn to end. What the thread shows is then compared with what the service has saved. The
 * watches list records how often, and from which sequence, the client asked for the rest of a
 * reply.
 */
import { autorun } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TestService } from "#platform/service/contract.ts";
import { TestThread } from "#platform/service/conversation/testing.ts";
import { signIn, type TestUser } from "#platform/service/sync/testing.ts";
import { startTestService } from "#platform/service/testing.ts";
import { createSyncEngineTwin } from "#platform/sync-engine/node/twin.ts";
import { until } from "#platform/sync-engine/testing.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { testAuth, testRuntime } from "../../../testing.ts";
import { StreamMirror } from "../mirror/stream-mirror.ts";
import { BareThread, userMessage } from "./testing.ts";

let service: TestService;
let user: TestUser;
let runtime: AppRuntime;
let threads: BareThread[];
let watches: string[];

beforeEach(async () => {
  service = await startTestService({ timers: "manual" });
  // The service's clock starts at the real time and is then moved on by the tests through
  // clock.advance.
  service.clock.time = Date.now();
  user = await signIn(service.url, "anna");
  // The fetch below reads the variable when it is called, so it fills the new list of this test.
  [threads, watches] = [[], []];
  const engine = createSyncEngineTwin();
  const { userId, email } = user;
  runtime = testRuntime(
    { session: { activeSession: { type: "user", userId, email }, user: null } },
    {
      apiUrl: service.url,
      auth: testAuth(user.token),
      loadSyncEngine: async () => engine,
      // Notes the query of each watch request and passes it on to the real fetch, so the requests
      // still reach the service.
      fetch: (url, init) => {
        if (String(url).includes("/watch/")) watches.push(new URL(String(url)).search);
        return fetch(url, init);
      },
    },
  );
  await runtime.db.openLocal();
});

afterEach(async () => {
  // Streams end first, while the runtime and the service they use still exist.
  for (const { stream } of threads) stream.clear();
  runtime.auth.clearToken();
  await runtime.db.resetEngine();
  await service.close();
});

function openThread(id?: string): BareThread {
  const thread = new BareThread(runtime, id);
  threads.push(thread);
  return thread;
}

/** Once the line stands, gives the agent this much time. */
async function work({ stream }: BareThread, ms: number) {
  await until(() => stream.session.connection === "streaming");
  service.clock.advance(ms);
}

/** The pause before a retry is cut short. */
function untilEnded({ stream, view }: BareThread) {
  // The condition also acts: it reports the client as online while it waits to reconnect. Both the
  // end of the stream and the end of the view's active turn are needed.
  const { session, state } = stream;
  return until(() => {
    if (session.connection === "reconnecting" && session.isLiveTailActive) session.notifyOnline();
    return state.hasStreamEnded && !view.activeTurn;
  });
}

async function finish(thread: BareThread, ms = 60_000) {
  await work(thread, ms);
  await untilEnded(thread);
}

/**
 * Reads the rows of the service, not the client's state. Text segments are joined without a
 * separator, to be compared with thread.text as a whole.
 */
function saved({ threadId }: BareThread) {
  const rows = new TestThread(service, user, threadId);
  const segments = rows.replies.flatMap((reply) => rows.segmentsOf(reply));
  const texts = segments.filter(({ type }) => type === "text").map(({ text }) => text);
  return { segments, text: texts.join("") };
}

/** Fails as soon as something that was shown goes away. */
function expectOnlyGrowth(thread: BareThread): () => void {
  // autorun notes the text at once and after each change, but the comparison waits until the
  // returned function is called. "1 2" followed by "1 2 3" passes; "1 2 3" followed by "1 2"
  // leaves "1 2" in the filtered list and fails.
  const shown: string[] = [];
  const stop = autorun(() => void shown.push(thread.text));
  return () => {
    stop();
    expect(shown.filter((text, index) => !text.startsWith(shown[index - 1] ?? ""))).toEqual([]);
  };
}

test.each([
  ["cut,10", 1],
  ["swap,10", 1],
  ["skip,10", 1],
  ["skip,0", 0],
  ["skip,40", 1],
  ["repeat,10", 0],
  ["garbage,10", 0],
])("a reply counts to its end through the fault %s", async (fault, watchCount) => {
  const thread = openThread();
  const check = expectOnlyGrowth(thread);
  // Not awaited, because finish has to move the clock while the reply is under way.
  void thread.send(`[mock:text-only,2000] [mock:${fault}]`, user.spaceId);
  await finish(thread);

  expect(thread.text).toMatch(/^1 2 3 .* 40\b/);
  expect(thread.text).toBe(saved(thread).text);
  // With a count of 0 the reply reached its end without a single watch request.
  expect(watches).toHaveLength(watchCount);
  expect(thread.stream.state.lastEndReason).toBe("completed");
  check();
});

test("a line that falls silent is given up, and the reply goes on", async () => {
  const thread = openThread();
  // Faking just the timeouts, and letting them run on with real time, keeps the waiting below
  // going while the 45 seconds can be skipped.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  try {
    void thread.send("[mock:text-only,1000] [mock:silent,10,99999999]", user.spaceId);
    await work(thread, 1000);
    await until(() => thread.text.includes("9"));
    await vi.advanceTimersByTimeAsync(45_000);
    await untilEnded(thread);
  } finally {
    // Runs on failure too, or the fake timers would stay on for the clean-up and the next tests.
    vi.useRealTimers();
  }
  // One request that goes on after sequence 9, instead of reading the reply from its start.
  expect(watches).toEqual([expect.stringContaining("afterSequence=9")]);
  expect(thread.text).toBe(saved(thread).text);
});

test.each(["[mock:showcase]", "[mock:many-segments,150]", "[mock:many-tools,120,0]"])(
  "%s is shown as it is saved",
  async (script) => {
    const thread = openThread();
    void thread.send(script, user.spaceId);
    await finish(thread);
    // Tool calls are compared by id and status, other segments by their content, and the order
    // counts.
    const shown = thread.replies[0]?.segments.map((segment) =>
      segment.type === "tool_call" ? [segment.id, segment.status] : [segment.content],
    );
    const { segments } = saved(thread);
    expect(shown).toEqual(
      segments.map((row) => (row.toolCallId ? [row.toolCallId, row.status] : [row.text])),
    );
  },
);

test("a reloaded page has the text so far, and the same paragraph goes on from its cursor", async () => {
  const before = openThread();
  const id = crypto.randomUUID();
  void before.send("[mock:text-only,60000]", user.spaceId, id);
  await work(before, 500);
  await until(() => before.text.includes("5"));
  // Written out before the session is disposed, so that the copy loaded next holds the text and
  // cursor reached so far.
  before.stream.flushCacheWrite();
  before.stream.session.dispose();
  const copy = await new StreamMirror(runtime.db).loadLocalCopy(before.threadId);
  // The service goes on while no page is connected, which leaves the new page something to catch
  // up on.
  service.clock.advance(500);

  const after = openThread(before.threadId);
  after.view.appendUserMessage(userMessage(id));
  void after.watch();
  await until(() => after.text !== "");
  expect(after.text).toMatch(/^1 2 3 4 5/);
  await finish(after);

  expect(watches).toEqual([expect.stringContaining(`afterSequence=${copy?.cursor?.lastSequence}`)]);
  // A second segment would mean that the text had started a new paragraph at the cursor.
  expect(after.replies[0]?.segments).toHaveLength(1);
  expect(after.text).toBe(saved(after).text);
  expect(await after.stream.session.hasPersistedCursor(after.threadId)).toBe(false);
});

test("a watch follows the turn that runs, not the newest message, which waits", async () => {
  const rows = new TestThread(service, user);
  const [first, second] = [crypto.randomUUID(), crypto.randomUUID()];
  // Posted straight to the service, so the thread opened below did not start this turn itself.
  await rows.post("[mock:text-only,1000]", { userMessageId: first }, "application/json");
  service.clock.advance(500);

  const thread = openThread(rows.id);
  thread.view.appendUserMessage(userMessage(first));
  void thread.send("[mock:text-only,1000]", user.spaceId, second);
  await until(() => thread.text !== "");
  // The shorter time ends the first turn and leaves the second to do, hence the intent is still
  // running.
  await finish(thread, 800);
  expect(thread.streamIntent).toBe("running");
  void thread.watch();
  await finish(thread);

  // A reply is listed under the id of the message it answers, so each id appears twice in a row.
  const shown = thread.view.visibleMessages.map((row) => row.reply_to_message_id ?? row.id);
  expect(shown).toEqual([first, first, second, second]);
  expect(thread.text).toBe(saved(thread).text);
});

test("Stop ends the open call here as on the service", async () => {
  const thread = openThread();
  void thread.send("[mock:many-tools,30,200000]", user.spaceId);
  await work(thread, 60_000);
  const { events } = thread.stream;
  // Stop has to meet a call that is shown and no longer counts as an uncommitted start.
  await until(
    () =>
      thread.calls.length > 0 &&
      events.uncommittedToolStartIds(thread.replies[0]?.id ?? "").length === 0,
  );
  await thread.stream.cancel();
  await untilEnded(thread);

  const cancelled = [{ status: "error", errorText: "Cancelled" }];
  // The array must match in length too, so there is exactly one call.
  expect(thread.calls).toMatchObject(cancelled);
  expect(saved(thread).segments.filter(({ name }) => name)).toMatchObject(cancelled);
  expect(thread.streamIntent).toBe("stopped");
});

test("an answer continues the same reply, also when the question came by a watch", async () => {
  const thread = openThread();
  const check = expectOnlyGrowth(thread);
  void thread.send("Hello [mock:cut,3]", user.spaceId);
  await finish(thread);
  // A question also ends the stream, yet the intent stays running because the reply is not over.
  expect(thread.calls.at(-1)?.status).toBe("awaiting_action");
  expect(thread.streamIntent).toBe("running");

  void thread.allow();
  // Checked without waiting in between: the call changes here before the service has answered.
  expect(thread.calls.at(-1)?.status).toBe("running");
  await finish(thread);
  expect(thread.replies).toHaveLength(1);
  expect(thread.calls.at(-1)).toMatchObject({ status: "success", input: { action: "write" } });
  expect(thread.text).toBe(saved(thread).text);
  check();
});

test("a turn that fails while the line is down counts as failed, and can go on", async () => {
  const thread = openThread();
  void thread.send("[mock:mid-disconnect,5]", user.spaceId);
  await finish(thread);
  expect(thread.stream.session.generationError?.code).toBe("unexpected");
  expect(thread.stream.state.lastEndReason).toBe("errored");

  // Resuming takes up the same thread without a new user message.
  thread.stream.session.attach(thread.threadId, { type: "resume" });
  await finish(thread);
  expect(thread.stream.state.lastEndReason).toBe("completed");
  expect(thread.text).toBe(saved(thread).text);
});
