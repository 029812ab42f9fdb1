/*
 * Drives a session through a bare thread, with a scripted fetch and a fake clock. Each test lists
 * the answers of the service, starts a send, watch or resume, moves the clock on, and compares the
 * requests made, the text received and the final state. The waits are chosen against the limits of
 * the code: retries after 1, 2, 4, 8 and then 16 s, 30 s to connect and 45 s without text.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { streamStillActiveText } from "../../../../types/chat.ts";
import type { AuthTokenResult } from "../../../session/auth/auth-token.ts";
import { testAuth, testRuntime } from "../../../testing.ts";
import { BareThread } from "../stream/testing.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/**
 * An Error is thrown as a failed fetch; "silence" stays unanswered until the request is aborted.
 */
type Answer = Response | Error | "silence";

/**
 * A string goes out as it is, so that a test can send text that isn't JSON.
 */
const event = (name: string, data: unknown) =>
  `event: ${name}\r\ndata: ${typeof data === "string" ? data : JSON.stringify(data)}\r\n\r\n`;
/**
 * The shared messageId and epochId make the events parts of one reply; the sequence gives their
 * order.
 */
const at = (sequence: number) => ({ messageId: "reply", epochId: "e", sequence });
/**
 * The "ä" takes two bytes in UTF-8, so a stream of single bytes cuts it in half. Words 0 and 1
 * together read "0ä 1ä ".
 */
const word = (n: number) => event("text", { ...at(n), order: 0, deltaIndex: n, content: `${n}ä ` });
const done = (sequence: number) => event("done", at(sequence));
const refusal = (status: number, body = "") => new Response(body, { status });
const offline = () => new TypeError("Failed to fetch");

/** Comes byte by byte, which splits characters and line ends. */
function stream(text: string, end: "close" | "stay" = "close"): Response {
  // With "stay" the body is never closed, so the request ends by its read timeout or by being
  // dropped.
  const start = (body: ReadableStreamDefaultController) => {
    for (const byte of new TextEncoder().encode(text)) body.enqueue(Uint8Array.of(byte));
    if (end === "close") body.close();
  };
  return new Response(new ReadableStream({ start }));
}

/** The service gives these answers, and the last one again and again. */
async function threadWith(answers: (() => Answer)[], desiredStream = "running") {
  const requests: string[] = [];
  const times: number[] = [];
  // The token is there from the start, so a send goes out at once instead of waiting for one.
  const auth = testAuth("token");
  await auth.initToken();
  const fetch: typeof globalThis.fetch = async (url, init) => {
    const { pathname, searchParams } = new URL(String(url));
    // Notes the second part of the path and the cursor, if there is one: "watch 0" is a watch
    // after sequence 0, "watch" one without a cursor.
    requests.push([pathname.split("/")[2], ...searchParams.getAll("afterSequence")].join(" "));
    times.push(Date.now());
    // The request is already noted, so the first one takes answer 0. Answers are functions because
    // the body of a Response can be read once, and the last answer may be needed many times.
    const answer = (answers[requests.length - 1] ?? answers.at(-1))?.();
    if (answer instanceof Response) return answer;
    if (answer instanceof Error) throw answer;
    return new Promise((_, reject) => init?.signal?.addEventListener("abort", reject));
  };
  // The thread's row has the state that a watch refused with 404 looks up; other queries find
  // nothing.
  const getAll = async (sql: string) =>
    sql.includes("FROM threads") ? [{ desired_stream: desiredStream }] : [];
  const thread = new BareThread(testRuntime({ db: { getAll } }, { auth, fetch }));
  return { thread, session: thread.stream.session, requests, times, auth };
}

/**
 * The async form also lets promises settle between timers, which the chain of fetch, read and
 * retry needs.
 */
const wait = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);
const whole = () => stream(word(0) + word(1) + done(2));
/**
 * What a watch after sequence 0 has left to bring. Without its closing empty line, the last event
 * comes through only if the reader is finished.
 */
const rest = () => stream(word(1) + done(2).trimEnd());

// Each row has a name, the answers and the requests expected. In the first six no part of the
// reply arrives, so the message is posted again; once word 0 is there, a watch goes on after
// sequence 0.
test.each<[string, (() => Answer)[], string[]]>([
  ["no network", [offline, whole], ["stream", "stream"]],
  ["a failing service", [() => refusal(503), whole], ["stream", "stream"]],
  ["an old token", [() => refusal(401), whole], ["stream", "stream"]],
  ["an empty answer", [() => stream(""), whole], ["stream", "stream"]],
  ["a mere greeting", [() => stream(event("connected", {})), whole], ["stream", "stream"]],
  ["no answer", [() => "silence", whole], ["stream", "stream"]],
  ["a line that ends", [() => stream(word(0)), rest], ["stream", "watch 0"]],
  ["a line that falls silent", [() => stream(word(0), "stay"), rest], ["stream", "watch 0"]],
  ["a hole before the end", [() => stream(word(0) + done(2)), rest], ["stream", "watch 0"]],
  [
    "a piece that cannot be read",
    [() => stream(word(0) + event("text", at(1)) + done(2)), rest],
    ["stream", "watch 0"],
  ],
  ...[404, 408, 429, 500].map((status): [string, (() => Answer)[], string[]] => [
    `a watch refused with ${status}`,
    [() => stream(word(0)), () => refusal(status), rest],
    ["stream", "watch 0", "watch 0"],
  ]),
  [
    "a running turn, whose watch first says only that it is over",
    [
      () => stream(event("error", streamStillActiveText) + event("done", {})),
      () => stream(event("done", {})),
      whole,
    ],
    ["stream", "watch", "watch"],
  ],
])("the whole reply arrives after %s", async (_, answers, expected) => {
  const { thread, session, requests } = await threadWith(answers);
  const result = thread.send("Hello");
  // Longer than the slowest row: 45 s of silence and a pause of 1 s.
  await wait(60);
  expect(requests).toEqual(expected);
  expect(thread.text).toBe("0ä 1ä ");
  expect([await result, session.connection]).toEqual(["done", "idle"]);
  expect(thread.stream.state.lastEndReason).toBe("completed");
});

test("a send is tried 20 more times at doubling intervals, a reply that has begun for ever", async () => {
  const lost = await threadWith([offline]);
  // Both lose the network, but this one after its first word, which lifts the limit on attempts.
  const begun = await threadWith([() => stream(word(0)), offline]);
  for (const { thread } of [lost, begun]) void thread.send("Hello");
  // The lost send gives up after 1 + 2 + 4 + 8 + 16 × 16 = 271 s; by then the other has no end in
  // sight.
  await wait(600);

  const delays = lost.times.slice(1).map((time, index) => time - (lost.times[index] as number));
  expect(delays).toEqual([1000, 2000, 4000, 8000, ...Array(16).fill(16_000)]);
  expect(lost.session).toMatchObject({
    connection: "failed",
    failReason: "Server error. Try sending again.",
  });
  expect(begun.requests.length).toBeGreaterThan(30);
  expect(begun.session.connection).toBe("reconnecting");
});

test("a hole that stays is asked for once at once, then with pauses", async () => {
  // Word 1 is missing from each response, so no request can fill the hole.
  const { thread, requests } = await threadWith([() => stream(word(0) + word(2) + word(3))]);
  void thread.send("Hello");
  // Less than the first pause of 1 s, so the second request can only be the immediate one. The
  // next two follow after pauses of 1 s and 2 s, within the 3.9 s in all.
  await wait(0.9);
  expect(requests).toHaveLength(2);
  await wait(3);
  expect(requests).toHaveLength(4);
});

test.each([
  ["had no answer is posted again", () => "silence" as const, whole, "stream"],
  ["had begun is watched", () => stream(word(0), "stay"), rest, "watch 0"],
])("back online, a send that %s", async (_, first, second, request) => {
  const { thread, session, requests } = await threadWith([first, second]);
  void thread.send("Hello");
  await wait(1);
  session.notifyOffline();
  // Going offline leaves no timer behind, so even 100 s bring no new request; the list below would
  // show it.
  await wait(100);
  expect([session.connection, session.isLiveTailActive]).toEqual(["reconnecting", false]);
  session.notifyOnline();
  await wait(1);
  expect(requests).toEqual(["stream", request]);
  expect(thread.text).toBe("0ä 1ä ");
});

test("a send waits for its token as long as for the service", async () => {
  const { thread, auth, requests } = await threadWith([whole]);
  // The fetcher reads this variable at each call, so a new value takes effect at the next try.
  let result: AuthTokenResult = { ok: false, reason: "offline" };
  auth.clearToken();
  auth.configureTokenFetcher(async () => result);
  void thread.send("Hello");
  await wait(200);
  expect(requests).toEqual([]);
  result = { ok: true, token: "late" };
  // More than the longest pause of 16 s, so another try falls within it.
  await wait(30);
  expect(thread.text).toBe("0ä 1ä ");
});

test("a send goes on while the service is looked for, and shows it no token before", async () => {
  const { thread, session, auth, requests } = await threadWith([whole]);
  let isBack = false;
  void auth.awaitService(async () => isBack);
  void thread.send("Hello");
  await wait(120);
  // The phase is still "connecting", since no text has come that could turn it into "streaming" or
  // "reconnecting".
  expect([session.connection, requests]).toEqual(["connecting", []]);
  isBack = true;
  await wait(20);
  expect(thread.text).toBe("0ä 1ä ");
});

test("while the service can't take a message, its words say why", async () => {
  const message = "The disk of the service is full.";
  const { thread, session } = await threadWith([
    () => refusal(500, JSON.stringify({ message })),
    whole,
  ]);
  const result = thread.send("Hello");
  // Before the first retry at 1 s, while the refusal is the latest news; the accepted second post
  // then clears it.
  await wait(0.5);
  expect(session.sendObstacle).toBe(message);
  await wait(60);
  expect([await result, session.sendObstacle]).toEqual(["done", null]);
});

test("a refused message is told and kept over a reload, until the next send", async () => {
  const body = JSON.stringify({ code: "rate_limited", message: "The author sends too much" });
  // For a send, 429 is final like other client errors; a watch would try again.
  const { thread, session } = await threadWith([() => refusal(429, body), whole]);
  expect(await thread.send("Hello", undefined, "m1")).toBe("pre_stream_error");
  const error = { ...JSON.parse(body), userMessageId: "m1" };
  expect(session.preStreamError).toEqual(error);
  expect(session.storage.loadPreStreamError(thread.threadId)).toEqual(error);

  // The new send clears both the field and the stored copy.
  await thread.send("Again");
  expect(session.preStreamError).toBeNull();
  expect(session.storage.loadPreStreamError(thread.threadId)).toBeNull();
});

test("a turn that the service does not know is given up once the thread has stopped", async () => {
  const { thread, session } = await threadWith([() => refusal(404)], "stopped");
  // The thread's row says "stopped", so the 404 counts as the end of the turn and leaves no error.
  expect(await thread.watch()).toBe("done");
  expect([session.connection, session.preStreamError]).toEqual(["idle", null]);
});

/**
 * The turn ends with its question open, so the answer has to go out as a resume. The call has
 * sequence 0 and "done" has 1; the question itself carries none.
 */
const question = () => {
  const requiredAction = { toolCallId: "call", toolName: "fs", title: "Save?", elements: [] };
  const call = event("tool_call", { ...at(0), order: 0, id: "call", name: "fs", input: {} });
  return stream(call + event("tool_action_required", { requiredAction }) + done(1));
};

test.each<[string, () => Answer, string?]>([
  ["no network", offline, "offline"],
  ["a refusal", () => refusal(500)],
  ["no answer", () => "silence"],
])("an answer to the agent is taken back after %s", async (_, answer, code) => {
  const { thread, session } = await threadWith([question, answer]);
  await thread.send("Hello");
  const result = thread.allow();
  // The question disappears when it is answered, before the service has replied; a failure has to
  // bring it back.
  expect(thread.operations.requiredAction).toBeUndefined();
  // Outlasts the connect timeout of 30 s, which the row without an answer needs.
  await wait(31);

  expect(await result).toBe("pre_stream_error");
  expect(thread.operations.requiredAction?.title).toBe("Save?");
  expect(thread.operations.requiredActionDecisions).toEqual(new Map());
  expect(session.preStreamError).toMatchObject({ code, decisions: [{ toolCallId: "call" }] });
});

test("an answer whose line breaks off is followed by a watch", async () => {
  // A greeting is enough to show that the answer arrived, so the resume isn't repeated. It moves
  // no cursor, hence a watch without a sequence.
  const connected = () => stream(event("connected", {}));
  const { thread, requests } = await threadWith([question, connected, () => stream(done(0))]);
  await thread.send("Hello");
  void thread.allow();
  await wait(2);
  expect(requests).toEqual(["stream", "resume", "watch"]);
  expect(thread.stream.state.lastEndReason).toBe("completed");
});

test.each([
  [[500, 202], { ok: true }],
  [[500, 500], { ok: false, rejected: false }],
  [[422], { ok: false, rejected: true }],
])("a message posted unseen and answered %j gives %j", async (statuses, result) => {
  const { session, requests } = await threadWith(statuses.map((status) => () => refusal(status)));
  expect(await session.postUnseen("thread", { userMessageId: "m1" })).toMatchObject(result);
  expect(requests).toHaveLength(statuses.length);
  // A final refusal is kept on the session; two failures in passing leave nothing there.
  expect(session.preStreamError?.userMessageId).toBe(statuses[0] === 422 ? "m1" : undefined);
});
