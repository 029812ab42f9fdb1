import { randomUUID } from "node:crypto";
import { afterEach, beforeEach, expect, test } from "vitest";
import { deterministicUuid } from "#shared/sync/deterministic-uuid.ts";
import { deriveSegmentId } from "#shared/sync/segment-id.ts";
import type { TestService } from "../contract.ts";
import { sendAway, signInAsMember } from "../spaces/testing.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { startTestService } from "../testing.ts";
import { TestThread } from "./testing.ts";

const short = "[mock:text-only,50]";

let service: TestService;
let anna: TestUser;
let thread: TestThread;

beforeEach(async () => {
  service = await startTestService({ timers: "manual" });
  anna = await signIn(service.url, "anna");
  thread = new TestThread(service, anna);
});
afterEach(() => service.close());

const answerTo = async (route: string, body?: object) => (await thread.request(route, body)).json();

test("a member of the same space reaches nothing of another's thread", async () => {
  const { toolCallId } = await thread.ask("Hello");
  const { spaceId } = anna;
  const ben = { ...(await signIn(service.url, "ben")), spaceId };
  await thread.request("POST /dev/spaces", { email: ben.email, spaceId });
  const own = new TestThread(service, ben);
  await own.finish(own.post(short));
  const before = [thread.row, thread.messages, thread.transcript];

  const threadId = thread.id;
  const messageId = String(thread.messages[0]?.id);
  const post = { threadId: own.id, content: "Mine" };
  const decisions = [{ toolCallId, elementId: "approve" }];
  const undo = `POST /spaces/${spaceId}/changes/undo`;
  const requests: [string, object?][] = [
    ["POST /chat/stream", { ...post, threadId, spaceId }],
    ["POST /chat/stream", { ...post, userMessageId: messageId }],
    ["POST /chat/stream", { ...post, rerunMessageId: messageId }],
    ["POST /chat/stream", { ...post, truncateFromMessageId: messageId }],
    ["POST /chat/stream", { ...post, threadId: randomUUID(), spaceId: randomUUID() }],
    [`GET /chat/watch/${threadId}`],
    ["POST /chat/resume", { threadId, decisions }],
    ["POST /chat/resume", { threadId: own.id, decisions }],
    ["POST /chat/stop", { threadId }],
    [`GET /chat/system-prompt/${threadId}`],
    [`GET /threads/${threadId}/search?query=Hello`],
    [`GET /threads/${threadId}/messages/${messageId}/location`],
    [`GET /threads/${own.id}/messages/${messageId}/location`],
    [`${undo}/${threadId}/apply`, { messageId }],
    [`${undo}/${own.id}/apply`, { messageId }],
    [`${undo}/${threadId}/redo`],
    [`POST /spaces/${randomUUID()}/changes/undo/${own.id}/redo`],
    [`POST /spaces/${spaceId}/drive/revert`, { threadId, messageId }],
  ];
  const stranger = new TestThread(service, { ...ben, token: "false" });
  for (const [route, body] of requests) {
    const statuses = [own, stranger].map(async (who) => (await who.request(route, body)).status);
    expect(await Promise.all(statuses), `${route} ${JSON.stringify(body)}`).toEqual([404, 401]);
  }
  // The text segment of a message with this id would be the one of the first message.
  const segmentId = String(thread.segmentsOf(thread.replies[0])[0]?.id);
  const { response } = await own.post("Mine", { userMessageId: deriveSegmentId(segmentId, 0) });
  expect(response.status).toBe(400);
  expect([thread.row, thread.messages, thread.transcript]).toEqual(before);
  expect(own.messages).toHaveLength(2);
});

test("the agent does nothing more for who is sent away, nor takes up what waits or still comes", async () => {
  const ben = await signInAsMember(service, anna, "ben");
  const [bens, synced] = [new TestThread(service, ben), new TestThread(service, ben)];
  const running = await bens.post("[mock:text-only,400]");
  await bens.post("[mock:text-only,50]");
  await ben.upload([synced.put(), ...synced.sending(randomUUID(), "[mock:text-only,50]")]);
  service.clock.advance(100);

  await sendAway(service, anna, ben);
  service.clock.advance(60_000);
  await running.read();
  expect(bens.replies).toMatchObject([{ turn_outcome: "stopped" }]);
  expect([bens, synced].map(({ row }) => row?.desired_stream)).toEqual(["stopped", "stopped"]);
  expect(synced.replies).toEqual([]);
});

test.each([
  [{ threadId: "no id", content: "Hello" }, 400, "invalid_request"],
  [{ threadId: randomUUID(), content: " " }, 400, "invalid_request"],
  [{ threadId: randomUUID(), content: "Hello" }, 404, "not_found"],
])("the post %o is refused with a code", async (body, status, code) => {
  const answer = await thread.request("POST /chat/stream", body);
  expect(answer.status).toBe(status);
  expect(await answer.json()).toMatchObject({ code, message: expect.any(String) });
});

test("a deleted thread takes its turn, messages and children along", async () => {
  const child = new TestThread(service, anna);
  await anna.upload([thread.put(), child.put({ parent_thread_id: thread.id })]);
  await child.ask("Hello");
  const line = await thread.post("[mock:text-only,30000]");
  await thread.post(short);
  service.clock.advance(60);

  await anna.upload([{ table: "threads", op: "DELETE", id: thread.id }]);
  await anna.upload(thread.sending(randomUUID(), short));
  await thread.finish(line);
  expect([line.text, line.names.at(-1)]).toEqual(["1 2 ", "done"]);
  expect((await thread.post(short)).response.status).toBe(404);
  for (const table of ["threads", "messages", "segments", "turns", "reply_drafts"]) {
    expect(service.select(`SELECT * FROM ${table}`), table).toEqual([]);
  }
});

test("a thread that is put back has all that it had, and what was streamed until then", async () => {
  const child = new TestThread(service, anna);
  await anna.upload([thread.put(), child.put({ parent_thread_id: thread.id })]);
  await child.finish(child.post("[mock:subscriptions]"));
  await child.ask("Hello");
  // An empty file is another thing than none.
  for (const content of ["", "a"]) {
    await thread.play({ tool: "fs", input: { action: "write", path: "a.txt", content } });
  }
  await thread.post("[mock:text-only,3000]");
  await thread.post(short);
  service.clock.advance(60);
  const tables = [
    "turn_changes",
    "turn_change_paths",
    "snapshots",
    "turns",
    "thread_subscriptions",
  ];
  const count = () =>
    tables.map((table) => service.select(`SELECT count(*) AS n FROM ${table}`)[0]?.n);
  const files = () =>
    service.select(`SELECT quote("before"), quote("after") FROM snapshots ORDER BY id`);
  const { transcript } = thread;
  const [counts, changed] = [count(), files()];
  const { id, ...data } = thread.row ?? {};
  const deletion = { table: "threads", op: "DELETE", id: thread.id } as const;
  const put = { table: "threads", op: "PUT", id: thread.id } as const;
  await anna.upload([deletion]);
  expect(count()).toEqual(tables.map(() => 0));

  await anna.upload([{ ...put, data }]);
  expect(thread.transcript).toEqual([
    ...transcript.slice(0, 5),
    "3 assistant: 1 2 ",
    ...transcript.slice(5),
  ]);
  expect([child.row?.status, count()]).toEqual(["awaiting_action", counts]);
  expect(files()).toEqual(changed);

  await anna.upload([deletion]);
  const ben = await signIn(service.url, "ben");
  const owner = { user_id: ben.userId, space_id: ben.spaceId };
  await ben.upload([{ ...put, data: { ...data, ...owner } }]);
  expect([thread.row?.user_id, thread.messages]).toEqual([ben.userId, []]);
});

/** An agent's main thread and others, which have got a message one after the other. */
async function startChats(count: number) {
  const others = Array.from({ length: count }, () => new TestThread(service, anna));
  await anna.upload([thread.put({ is_main: 1 }), ...others.map((other) => other.put())]);
  return { others, slots: () => [thread, ...others].map(({ row }) => row?.sidebar_slot) };
}

const readState = ({ id }: TestThread, last_read_at: number) => ({
  id: deterministicUuid(id, anna.userId),
  data: { thread_id: id, space_id: anna.spaceId, user_id: anna.userId, last_read_at },
});

/** With all that will come in this test. */
const markRead = (each: TestThread) => {
  const { id, data } = readState(each, service.clock.time + 1e6);
  service.writeRow("thread_user_state", id, data);
};

test.each([
  ["what a device brings late makes no read chat unread again", [-100, -200], -100],
  ["a device whose clock is ahead reads nothing that is still to come", [1e6, -100], 0],
])("%s", async (_, readAt, kept) => {
  await anna.upload([thread.put()]);
  const { time } = service.clock;
  for (const at of readAt) {
    await anna.upload([{ table: "thread_user_state", op: "PUT", ...readState(thread, time + at) }]);
  }
  expect(service.select("SELECT last_read_at FROM thread_user_state")).toEqual([
    { last_read_at: time + kept },
  ]);
});

const silentWork = { tool: "terminal", input: { action: "run" }, ms: 5_000 };

test.each([
  ["a question", [silentWork, { ...silentWork, ask: { title: "Go on?", elements: [] } }], true],
  ["a failure", [silentWork, { fail: "x", message: "No luck." }], true],
  ["the end of silent work", [silentWork], true],
  ["a Stop", [{ ...silentWork, ms: 600_000 }], false],
])("%s marks a chat that its user has left: %o", async (end, steps, isMarked) => {
  await thread.post(`/play ${JSON.stringify(steps)}`);
  service.clock.advance(100);
  const begunAt = Number(thread.row?.last_message_at);
  service.clock.advance(60_000);
  if (end === "a Stop") await thread.stop();
  expect(thread.row?.status).not.toBe("streaming");
  expect(Number(thread.row?.last_message_at) > begunAt).toBe(isMarked);
});

test("a question brings back a chat that was archived while the agent worked", async () => {
  const [chat] = (await startChats(1)).others;
  await chat?.post(
    `/play ${JSON.stringify([silentWork, { ...silentWork, ask: { title: "Go on?", elements: [] } }])}`,
  );
  await anna.upload(chat ? [chat.patch({ archived_at: 1 })] : []);
  expect(chat?.row?.archived_at).toBe(1);
  service.clock.advance(60_000);
  expect(chat?.row).toMatchObject({ status: "awaiting_action", archived_at: null });
});

test("the sidebar has the main thread and the five with the newest messages", async () => {
  const { others, slots } = await startChats(6);
  others.forEach(markRead);
  for (const each of [...others, thread]) await each.finish(each.post(short));
  expect(slots()).toEqual([0, null, 5, 4, 3, 2, 1]);

  await anna.upload(others.slice(4, 5).map((other) => other.patch({ archived_at: 1 })));
  expect(slots()).toEqual([0, 5, 4, 3, 2, null, 1]);
  await others[0]?.post(short);
  expect(slots()).toEqual([0, 1, 5, 4, 3, null, 2]);
  await others[4]?.post(short);
  expect(slots()).toEqual([0, 2, null, 5, 4, 1, 3]);
});

test("a chat keeps its place while it is pinned, unread or waits for the user", async () => {
  const { others, slots } = await startChats(9);
  const [pinned, unread, waiting, read] = others as [
    TestThread,
    TestThread,
    TestThread,
    TestThread,
  ];
  const newer = others.slice(4);
  [pinned, waiting, read, ...newer].forEach(markRead);
  await anna.upload([pinned.patch({ sidebar_slot: 0 })]);
  for (const each of [pinned, unread]) await each.finish(each.post(short));
  await waiting.ask("Hello");
  for (const each of [read, ...newer]) await each.finish(each.post(short));
  expect(slots()).toEqual([0, 0, 5, 5, null, 5, 4, 3, 2, 1]);

  // What has no message yet takes no place from the others.
  const empty = new TestThread(service, anna);
  await anna.upload([empty.put({ sidebar_slot: 1 })]);
  markRead(unread);
  await newer.at(-1)?.post(short);
  expect([...slots(), empty.row?.sidebar_slot]).toEqual([0, 0, null, 5, null, 5, 4, 3, 2, 1, 1]);
});

test("a history is written behind the message that asks for it", async () => {
  await thread.post("[mock:history,12]");
  service.clock.advance(0);
  const now = service.clock.time;
  expect(thread.transcript.slice(2, 4)).toEqual(["2 user: question 1", "2 assistant: answer 1"]);
  expect(thread.messages.slice(-3)).toMatchObject([
    { global_message_order: 24, turn_order: 12, created_at: now - 60_000 },
    { global_message_order: 25, turn_order: 13, created_at: now },
    { reply_to_message_id: thread.messages.at(-2)?.id, turn_outcome: "completed" },
  ]);
  expect(thread.row).toMatchObject({ newest_turn_order: 13, last_message_preview: "answer 12" });
  const page = await anna.follow({ thread_detail: { thread_id: thread.id, root_page: 1 } });
  await page.caughtUp();
  expect(page.rowsOf("thread_detail")).toHaveLength(12);

  const question = thread.messages[4]?.id;
  expect(await answerTo(`GET /threads/${thread.id}/messages/${question}/location`)).toEqual({
    turnOrder: 3,
  });
  const search = `GET /threads/${thread.id}/search?query=%20ANSWER%201&limit=3`;
  const newest = await answerTo(search);
  const rest = await answerTo(`${search}&cursor=${newest.nextCursor}`);
  expect([newest, rest]).toMatchObject([
    { results: [12, 11, 10].map((n) => ({ search_text: `answer ${n}` })), exhausted: false },
    { results: [{ search_text: "answer 1", turn_order: 2 }], exhausted: true },
  ]);
  service.clock.advance(1_000);
  const { systemPrompt } = await answerTo(`GET /chat/system-prompt/${thread.id}`);
  expect(systemPrompt).toContain("[mock:history,12]");
});

test("the agent is told when it begins, however long its message was on the way", async () => {
  const { time } = service.clock;
  await thread.finish(thread.post("Which day is it?", { writtenAt: time - 2 * 86_400_000 }));
  const { systemPrompt } = await answerTo(`GET /chat/system-prompt/${thread.id}`);
  const today = new Date(time).toLocaleDateString("en-US", { dateStyle: "full", timeZone: "UTC" });
  expect(systemPrompt).toContain(`It is ${today}`);
});

test.each([
  ["**qu**es\\_tion", "ques_TION"],
  ["one\ntwo *three*", "two three"],
  ["[li](https://x.example)nk", "link"],
  ["caf&eacute;", "café"],
])("a search in %j finds %j, as it is shown", async (text, query) => {
  await thread.finish(thread.post(`/play ${JSON.stringify([{ text }])}`));
  const found = await answerTo(
    `GET /threads/${thread.id}/search?query=${encodeURIComponent(query)}`,
  );
  expect(found.results).toContainEqual(expect.objectContaining({ role: "assistant" }));
});

test("a user finds each of their threads by its title, archived ones too", async () => {
  const { spaceId, userId } = anna;
  const own = { space_id: spaceId, user_id: userId, created_at: 1 };
  const add = (values: object) => service.writeRow("threads", randomUUID(), { ...own, ...values });
  add({ title: "Übersicht", archived_at: 1 });
  add({ title: "Lunch" });
  add({ title: "Übersicht", user_id: "ben" });
  const pattern = encodeURIComponent("%ubersicht%");
  const { threads } = await answerTo(`GET /spaces/${spaceId}/threads?title=${pattern}`);
  expect(threads).toEqual([{ id: expect.any(String), title: "Übersicht" }]);
});

test("a search finds more than is read at once, in order and each once", async () => {
  await thread.finish(thread.post("[mock:history,130]"));
  const search = `GET /threads/${thread.id}/search?query=answer&limit=120`;
  const newest = await answerTo(search);
  const rest = await answerTo(`${search}&cursor=${newest.nextCursor}`);
  const found = [...newest.results, ...rest.results];
  expect(found.map(({ search_text }) => search_text)).toEqual(
    Array.from({ length: 130 }, (_, index) => `answer ${130 - index}`),
  );
});

test("a search finds what has come since the last one, and in opened rows when asked to", async () => {
  const search = async (more = "") => {
    const { results } = await answerTo(`GET /threads/${thread.id}/search?query=tea${more}`);
    const found: { role: string; search_text: string }[] = results;
    return found.flatMap(({ role, search_text }) => (role === "assistant" ? search_text : []));
  };
  const work = [{ thinking: "Which tea?" }, { tool: "fs", result: "tea.txt" }];
  await thread.play(...work, { text: "Green tea." });
  expect(await search()).toEqual(["Green tea."]);
  const all = ["Green tea.", "tea.txt", "Which tea?"];
  expect(await search("&includeExpanded=1")).toEqual(all);
  await thread.play({ text: "Black tea." });
  expect(await search()).toEqual(["Black tea.", "Green tea."]);
  expect(await search("&includeExpanded=1")).toEqual(["Black tea.", ...all]);
});

test("the drive gets its items once, however often they are asked for", async () => {
  await thread.finish(thread.post("[mock:drive]"));
  await thread.finish(thread.post("[mock:drive]"));
  const items = service.select("SELECT name, type, space_id FROM drive_items ORDER BY sort_key");
  expect(items).toEqual([
    { name: "Files", type: "storage", space_id: anna.spaceId },
    { name: "old", type: "folder", space_id: anna.spaceId },
    { name: "a]b.txt", type: "file", space_id: anna.spaceId },
    { name: "report (1).pdf", type: "file", space_id: anna.spaceId },
  ]);
});
