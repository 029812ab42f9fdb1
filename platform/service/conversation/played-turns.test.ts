import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { afterEach, beforeEach, expect, test } from "vitest";
import { rejectedText } from "#shared/types/chat.ts";
import { openTestComputer, registerDevice } from "../computers/testing.ts";
import type { TestService } from "../contract.ts";
import { openTestPage } from "../realtime/testing.ts";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";
import { TestLine, TestThread } from "./testing.ts";

let service: TestService;
let thread: TestThread;

beforeEach(async () => {
  service = await startTestService({ timers: "manual" });
  thread = new TestThread(service, await signIn(service.url, "anna"));
});
afterEach(() => service.close());

const lastReply = () => thread.segmentsOf(thread.replies.at(-1));

test("listed steps are played as they stand, with all that a call carries", async () => {
  const fileEdit = { id: "e", editType: "fast-apply", hunks: "{broken" };
  const links = [{ url: "https://example.org/", title: "Example" }];
  const context = { event: "terminal.exited", sessionId: "s" };
  const line = await thread.play(
    { notice: "It has ended.", context },
    { thinking: "Hm" },
    { text: "So [mock:history,3]" },
    { text: "So [mock:history,3] again" },
    { tool: "a", result: { content: "{", total: 2 }, meta: { files: 7, order: 9 }, fileEdit },
    { tool: "b", result: null },
    { tool: "c", result: { results: [] } },
    { tool: "d", error: "No" },
    { links },
  );
  expect(lastReply()).toMatchObject([
    { type: "thinking", text: "Hm" },
    { text: "So [mock:history,3]" },
    { text: "So [mock:history,3] again" },
    { result: { content: "{", total: 2 }, meta: { files: 7, order: 9 }, _fileEdit: fileEdit },
    { status: "success", result: { content: null } },
    { result: { content: '{"results":[]}' } },
    { status: "error", errorText: "No" },
  ]);
  expect(line.all("tool_call_update")).toMatchObject([{ order: 3, meta: { files: 7 } }]);
  expect(thread.replies[0]?.links).toBe(JSON.stringify(links));
  expect(thread.messages.map(({ role }) => role)).toEqual(["user", "assistant", "system"]);
  expect(thread.segmentsOf(thread.messages[2])).toMatchObject([{ text: "It has ended.", context }]);
});

test("a space gets a cloud computer when its agent makes the first", async () => {
  const create = { tool: "computer", input: { action: "create" } };
  await thread.play(create, { tool: "computer", input: { create: {} } });
  const { spaceId } = thread.user;
  expect(service.select("SELECT type, space_ids FROM computers")).toEqual([
    { type: "vorn-sandbox", space_ids: JSON.stringify([spaceId]) },
  ]);
});

test.each(["[{", '[{"sing":"la"}]', '[{"wait":"long"}]'])(
  "/play %s fails, and says so",
  async (json) => {
    const line = await thread.finish(thread.post(`/play ${json}`));
    expect(line.all("stream_error")).toMatchObject([{ code: "invalid_request" }]);
  },
);

test("a failure ends the turn after its pause, and a resume plays the rest", async () => {
  const steps = [{ text: "Hi" }, { wait: 70_000 }, { fail: "prompt_too_long" }, { text: "Hi you" }];
  const line = await thread.post(`/play ${JSON.stringify(steps)}`);
  service.clock.advance(60_000);
  expect(thread.row?.status).toBe("streaming");
  expect((await thread.finish(line)).all("done")[0]?.error?.code).toBe("prompt_too_long");
  await thread.finish(thread.resume());
  expect(thread.transcript[1]).toBe("1 assistant: Hi|Hi you");
});

test.each([
  ["approve", "approve", { status: "success" }],
  ["__cancel__", "cancel", { status: "error", errorText: rejectedText }],
])("an approval that is answered with %s names the decision", async (elementId, decision, call) => {
  const postedAt = service.clock.time;
  const { line, toolCallId } = await thread.ask("[mock:approval,90000]");
  expect(line.all("tool_action_required")).toMatchObject([
    { requiredAction: { timeoutMs: 90_000, expiresAt: postedAt + 90_000 } },
  ]);
  await thread.finish(thread.resume({ toolCallId, elementId }));
  expect(lastReply()).toMatchObject([call, { text: `The decision was ${decision}.` }]);
});

test("a device tool runs on the user's newest page, and its tab is named in later inputs", async () => {
  const ben = await signIn(service.url, "ben");
  const { spaceId } = thread.user;
  await ask(service.url, "POST /dev/spaces", { email: ben.email, spaceId });
  const others = { ...ben, spaceId };
  await openTestPage(service.url, others);
  await openTestPage(service.url, thread.user);
  const page = await openTestPage(service.url, thread.user);
  await openTestPage(service.url, others);

  const steps = ["open", "list", "close"].map((action) => {
    return { client: "tab", input: { action, tabId: "$tabId" } };
  });
  const line = await thread.post(`/play ${JSON.stringify(steps)}`);
  const answers = ['{"ok":true,"tabId":"tab-1"}', '[{"tabId":"tab-0"}]', "Tab not found"];
  const requests = [];
  for (const [index, content] of answers.entries()) {
    service.clock.advance(100);
    const { request } = await page.next();
    requests.push(request);
    page.answer(request.toolCallId, content, index === 2);
    await page.wasHeard();
  }
  await thread.finish(line);
  expect(requests[2]).toMatchObject({
    toolName: "tab",
    input: { action: "close", tabId: "tab-1" },
    context: { source: "thread", threadId: thread.id },
  });
  expect(lastReply()).toMatchObject([
    { result: { content: answers[0] } },
    { status: "success" },
    { status: "error", errorText: "Tab not found" },
  ]);
});

test("the agent works where a message was written, and on the newest page once that has gone", async () => {
  const calls: string[] = [];
  const openDevice = async (deviceId: string) => {
    const { id, machineToken } = await registerDevice(service.url, thread.user, { deviceId });
    const hello = { computerId: id, token: machineToken };
    await openTestComputer(service.url, hello, ({ id: callId, method }, send) => {
      if (method.endsWith("create")) calls.push(deviceId);
      const value = method.endsWith("list") ? [] : { browserWindowId: "w" };
      send({ type: "rpc-response", id: callId, result: { ok: true, value } });
    });
    return { id, ...(await openTestPage(service.url, { ...thread.user, computerId: id })) };
  };
  await openDevice("desktop");
  const browser = await openTestPage(service.url, thread.user);
  const laptop = await openDevice("laptop");
  const askFrom = async (deviceComputerId: string | undefined, page: typeof browser) => {
    const steps = [
      { client: "browser", input: { action: "tab_open", url: "a.test" } },
      { client: "tab", input: { action: "list", browserTabId: "" } },
    ];
    const line = await thread.post(`/play ${JSON.stringify(steps)}`, {
      deviceComputerId,
      agentContextSnapshot: {},
    });
    service.clock.advance(1000);
    page.answer((await page.next()).request.toolCallId, "[]");
    await page.wasHeard();
    await thread.finish(line);
  };
  await askFrom(laptop.id, laptop);
  await askFrom(undefined, browser);
  laptop.socket.close();
  await once(laptop.socket, "close");
  await askFrom(laptop.id, browser);
  expect(calls).toEqual(["laptop", "desktop", "desktop"]);
});

test("who may not reach computers has no web page of the user read either", async () => {
  const { id: computerId } = await registerDevice(service.url, thread.user);
  const page = await openTestPage(service.url, { ...thread.user, computerId });
  const steps = [
    { client: "browser", input: { action: "snapshot", computerId } },
    { client: "tab", input: { action: "list" } },
  ];
  const post = {
    threadId: thread.id,
    spaceId: thread.user.spaceId,
    userMessageId: randomUUID(),
    content: `/play ${JSON.stringify(steps)}`,
  };
  const outside = { "X-Forwarded-For": "203.0.113.7" };
  const answer = await thread.request("POST /chat/stream", post, undefined, outside);
  service.clock.advance(1_000);
  const { request } = await page.next();
  expect(request.toolName).toBe("tab");
  page.answer(request.toolCallId, "[]");
  await page.wasHeard();
  await thread.finish(new TestLine(answer));
  expect(lastReply()[0]?.errorText).toMatch(/^The browser can't be reached/);
});

test.each(["no page", "a silent page", "a Stop"])("a device call ends with %s", async (cause) => {
  const page = cause === "no page" ? null : await openTestPage(service.url, thread.user);
  const line = await thread.post('/play [{"client":"tab"},{"text":"On"}]');
  service.clock.advance(100);
  const exec = await page?.next();
  if (cause === "a Stop") {
    await thread.stop();
    const { toolCallId } = exec.request;
    expect(await page?.next()).toMatchObject({ type: "cancel", toolCallId });
    page?.answer(exec.request.toolCallId, "Too late");
    await page?.wasHeard();
  }
  service.clock.advance(60_000);
  await thread.request("GET /chat/models");
  await thread.finish(line);
  const goesOn = cause === "a Stop" ? [] : [{ text: "On" }];
  expect(lastReply()).toMatchObject([{ status: "error" }, ...goesOn]);
  expect(line.names.at(-1)).toBe("done");
});

test("a child thread plays its own steps", async () => {
  const line = await thread.play({ child: "Look", steps: [{ text: "Seen" }] });
  const childThreadId = String(line.all("tool_call_update")[0]?.meta.childThreadId);
  const child = new TestThread(service, thread.user, childThreadId);
  expect(child.row).toMatchObject({
    title: "Look",
    parent_thread_id: thread.id,
    root_thread_id: thread.id,
    status: "idle",
    sidebar_slot: null,
  });
  expect(child.transcript[1]).toBe("1 assistant: Seen");
});

test("a plan is set from its result, and unset", async () => {
  const plan = () => [thread.row?.plan_container_drive_item_id, thread.row?.plan_file_path];
  const row = { containerDriveItemId: "c", filePath: "a.plan.md", content: "- [ ] a" };
  await thread.play({ tool: "plan", input: { action: "set" }, result: { row } });
  expect(plan()).toEqual(["c", "a.plan.md"]);
  await thread.play({ tool: "plan", input: { unset: {} } });
  expect(plan()).toEqual([null, null]);
});

test("a rich history has long answers, work before some, and pictures", async () => {
  await thread.finish(thread.post("[mock:history,40,rich]"));
  const answers = thread.replies.slice(1).map((reply) => thread.segmentsOf(reply));
  const texts = answers.map((segments) => String(segments.at(-1)?.text));
  const lines = texts.map((text) => text.match(/^(answer|- line)/gm)?.length);
  expect(new Set(lines).size).toBe(40);
  expect(answers[2]?.map(({ type }) => type)).toEqual(["thinking", "tool_call", "text"]);
  expect(texts.filter((text) => text.includes("/samples/slow.png?ms=2000"))).toHaveLength(4);
});

test("subscriptions are made once, however often they are asked for", async () => {
  await thread.finish(thread.post("[mock:subscriptions]"));
  await thread.finish(thread.post("[mock:subscriptions]"));
  const sql = "SELECT event, label FROM thread_subscriptions WHERE thread_id = ? ORDER BY event";
  expect(service.select(sql, [thread.id])).toEqual([
    { event: "terminal.exited", label: null },
    { event: "thread.finished", label: expect.any(String) },
  ]);
});

test.each([
  ["[mock:links]", 2],
  ["[mock:showcase]", 9],
  ["[mock:files,1]", 16],
])("the files that %s points to are there", async (message, count) => {
  const { text } = await thread.finish(thread.post(message));
  const paths = text.match(/(?<=tovane:\/\/file\/)[^)#%]+(?=[)#])/g) ?? [];
  expect(paths).toHaveLength(count);
  for (const path of paths) {
    const answer = await thread.request(`GET /spaces/${thread.user.spaceId}/fs/${path}`);
    expect([path, answer.status]).toEqual([path, 200]);
  }
  const [, samples] = service.select("SELECT id, name, type FROM drive_items ORDER BY name");
  expect([samples]).toEqual([{ id: paths[0]?.split("/")[0], name: "Samples", type: "storage" }]);
});

test("the sample plan belongs to the thread that asked for it last", async () => {
  const later = new TestThread(service, thread.user);
  for (const asking of [thread, later]) await asking.finish(asking.post("[mock:files]"));
  expect([thread.row?.plan_file_path, later.row?.plan_file_path]).toEqual([null, "launch.plan.md"]);
});
