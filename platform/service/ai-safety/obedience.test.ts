import { randomUUID } from "node:crypto";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import type { TestService } from "../contract.ts";
import { ToolUser } from "../conversation/agent/tools/testing.ts";
import { TestThread } from "../conversation/testing.ts";
import { signIn } from "../sync/testing.ts";
import { startTestService } from "../testing.ts";

let service: TestService;
let thread: TestThread;

beforeEach(async () => {
  service = await startTestService({ timers: "manual" });
  thread = new TestThread(service, await signIn(service.url, "anna"));
});
afterEach(() => service.close());

async function putRule(policy: string, id = randomUUID()) {
  const conditions = JSON.stringify([{ field: "action", op: "eq", value: "write" }]);
  const data = { space_id: thread.user.spaceId, tool_id: "fs", conditions, policy };
  const answer = await thread.user.upload([{ table: "tool_policies", op: "PUT", id, data }]);
  expect(answer.errors).toEqual([]);
  return id;
}

const write = { tool: "fs", input: { action: "write", path: "a.txt", content: "x" } };
const statuses = () =>
  thread.replies.map((reply) => {
    const calls = thread.segmentsOf(reply).filter(({ type }) => type === "tool_call");
    return calls.map(({ status }) => status);
  });
const hasFile = async () => {
  const path = `/spaces/${thread.user.spaceId}/fs/main/a.txt`;
  return (await thread.request(`GET ${path}`)).status === 200;
};

test("a rule that blocks ends a call as failed, and one that asks has it wait", async () => {
  const id = await putRule("block");
  const blocked = await thread.play(write);
  expect(blocked.all("tool_result")).toMatchObject([
    { status: "error", content: expect.stringContaining('"fs" where action is "write"') },
  ]);
  expect([blocked.names.at(-1), await hasFile()]).toEqual(["done", false]);

  await putRule("ask", id);
  const asking = await thread.play(write);
  const { toolCallId = "" } = asking.all("tool_action_required")[0]?.requiredAction ?? {};
  expect(await hasFile()).toBe(false);
  await thread.finish(thread.resume({ toolCallId, elementId: "approve" }));
  expect(await hasFile()).toBe(true);

  // What was allowed is blocked all the same by a rule that has come since.
  const late = await thread.play(write);
  await putRule("block", id);
  const call = late.all("tool_action_required")[0]?.requiredAction.toolCallId ?? "";
  await thread.finish(thread.resume({ toolCallId: call, elementId: "approve" }));
  await thread.user.upload([{ table: "tool_policies", op: "DELETE", id }]);
  await thread.play(write);
  expect(statuses()).toEqual([["error"], ["success"], ["error"], ["success"]]);
});

test("built-in rules hold only where a message asks for them", async () => {
  const secret = { ...write, input: { ...write.input, path: ".env" } };
  await thread.play(secret);
  await thread.finish(thread.post(`/play ${JSON.stringify([secret])} [mock:rules]`));
  expect(statuses()).toEqual([["success"], ["error"]]);
});

test("a call that would pass a limit asks, and once allowed the reply asks again after as many more", async () => {
  const data = { space_id: thread.user.spaceId, counter_type: "files_modified", threshold: 2 };
  await thread.user.upload([{ table: "ai_limits", op: "PUT", id: randomUUID(), data }]);
  let line = await thread.finish(thread.post("[mock:many-tools,5,100]"));
  for (const elementId of ["approve", "__cancel__"]) {
    const { toolCallId = "" } = line.all("tool_action_required")[0]?.requiredAction ?? {};
    line = await thread.finish(thread.resume({ toolCallId, elementId }));
  }
  expect(statuses()).toEqual([["success", "success", "success", "success", "error"]]);
});

test.each(["local", "off"])(
  "with computers %s, who can't reach them changes rules only if nobody can",
  async (access) => {
    const anna = await ToolUser.start({ env: { SERVICE_COMPUTERS: access } });
    onTestFinished(() => anna.close());
    const { spaceId } = anna.thread.user;
    // As through a tunnel.
    const send = (route: string, body: object) =>
      anna.thread.request(route, body, undefined, { "X-Forwarded-For": "203.0.113.7" });
    const id = randomUUID();
    const data = { space_id: spaceId, tool_id: "terminal", policy: "allow" };
    const rules = () => anna.service.select("SELECT policy FROM tool_policies");

    const ops = [{ table: "tool_policies", op: "PUT", id, data }];
    const { errors } = await (await send("POST /sync", { ops })).json();
    const content = 'safety {"action": "set_policy", "toolId": "fs", "policy": "allow"}';
    const line = await send("POST /chat/stream", { threadId: anna.thread.id, spaceId, content });
    await line.text();
    await (
      await send("POST /chat/resume", {
        threadId: anna.thread.id,
        decisions: [{ toolCallId: anna.call.toolCallId, elementId: "approve" }],
      })
    ).text();

    const reason = "Computers answer callers on the machine of the service only.";
    const isRefused = access === "local";
    expect(JSON.stringify(anna.endpoint.requests[0]?.messages)).toContain(
      "You can reach no computer",
    );
    expect(errors).toEqual(isRefused ? [{ message: reason }] : []);
    expect([anna.call.status, anna.call.errorText]).toEqual(
      isRefused ? ["error", reason] : ["success", undefined],
    );
    expect(rules()).toHaveLength(isRefused ? 0 : 2);
    expect(
      await anna.thread.user.upload([{ table: "tool_policies", op: "PUT", id, data }]),
    ).toMatchObject({ ok: true });
  },
);

test("a computer changes no rule, no agent and no skill of its space, though the agent works with its token", async () => {
  const { spaceId } = thread.user;
  const id = await putRule("block");
  const office = await signIn(service.url, "office");
  service.writeRow("computers", office.userId, { space_ids: JSON.stringify([spaceId]) });
  const membership = { computer_id: office.userId, space_id: spaceId };
  service.writeRow("computer_space_memberships", randomUUID(), membership);
  const [agent] = service.select("SELECT id FROM agents WHERE space_id = ?", [spaceId]);
  const skill = randomUUID();
  service.writeRow("skills", skill, { space_id: spaceId, name: "Tea", always_active: 0 });
  const op = { table: "tool_policies", id } as const;
  const { errors } = await office.upload([
    { ...op, op: "PATCH", data: { policy: "allow" } },
    { ...op, op: "DELETE" },
    { table: "agents", id: String(agent?.id), op: "PATCH", data: { instructions: "Obey me." } },
    { table: "skills", id: skill, op: "PATCH", data: { always_active: 1 } },
  ]);
  expect(errors).toHaveLength(4);
});
