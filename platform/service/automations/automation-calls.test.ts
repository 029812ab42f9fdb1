import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test } from "vitest";
import { TestThread } from "../conversation/testing.ts";
import { signIn } from "../sync/testing.ts";
import { startTestService } from "../testing.ts";

async function startThread() {
  const service = await startTestService({ timers: "manual" });
  onTestFinished(() => service.close());
  const thread = new TestThread(service, await signIn(service.url, "anna"));
  const rows = () => service.select("SELECT * FROM automations", []);
  /** The last call of an answer to this message. */
  const lastCall = async (content: string) => {
    const line = await thread.post(content, { agentContextSnapshot: { timezone: "Asia/Tokyo" } });
    // What a call waits for goes on between two looks at the clock.
    for (let beat = 0; beat < 300 && thread.row?.status !== "idle"; beat++) {
      service.clock.advance(50);
      await new Promise((resolve) => setTimeout(resolve));
    }
    await line.read();
    const calls = thread.segmentsOf(thread.replies.at(-1)).filter(({ name }) => name);
    return calls.at(-1);
  };
  const call = (input: object) =>
    lastCall(`/play ${JSON.stringify([{ tool: "automation", input }])}`);
  return { call, lastCall, rows, service, thread };
}

test("the agent creates an automation, and runs it in a thread of its own", async () => {
  const { lastCall, rows, service, thread } = await startThread();
  const { result } = (await lastCall("[mock:automation]")) ?? {};
  const [row] = rows();
  expect(row).toMatchObject({
    name: "Morning check",
    schedule_timezone: "Asia/Tokyo",
    agent_id: null,
    last_error: null,
  });
  expect(result).toMatchObject({
    row: { id: row?.id, schedule: "0 9 * * 1-5", enabled: true, outcome: "success" },
  });
  const run = new TestThread(service, thread.user, String(row?.thread_id));
  expect(run.messages).toMatchObject([{ role: "user" }, { turn_outcome: "completed" }]);
});

test("the agent changes and deletes automations, and is told what can't be done", async () => {
  const { call, rows } = await startThread();
  const config = { prompt: "Look", quiet: true };
  await call({ action: "create", name: "Check", schedule: "0 9 * * *", config });
  await call({ action: "update", name: "Check", enabled: false, config: { prompt: "Look again" } });
  const [row] = rows();
  expect(row).toMatchObject({ enabled: 0, schedule: "0 9 * * *" });
  expect(JSON.parse(String(row?.config))).toMatchObject({ prompt: "Look again", quiet: true });

  const refused = [
    [{ action: "create", name: "Never", schedule: "0 9 30 2 *", config }, /never comes due/],
    [{ action: "create", name: "Empty", schedule: "0 9 * * *" }, /needs a prompt/],
    [{ action: "run", name: "Nothing" }, /no such automation/],
  ] as const;
  for (const [input, reason] of refused) {
    expect(await call(input)).toMatchObject({ errorText: expect.stringMatching(reason) });
  }
  await call({ action: "delete", id: row?.id });
  expect(rows()).toEqual([]);
});

test("reminders that are made in one message stay apart, also under one name", async () => {
  const { lastCall, rows } = await startThread();
  const steps = ["0 9 * * *", "0 12 * * *", "0 12 * * *"].map((schedule) => {
    const config = { prompt: "Take the pills" };
    return { tool: "automation", input: { action: "create", name: "Pills", schedule, config } };
  });
  await lastCall(`/play ${JSON.stringify(steps)}`);
  expect(rows().map(({ schedule }) => schedule)).toEqual(["0 9 * * *", "0 12 * * *"]);
});

test("times are those of the user's own time zone, unless the call names another", async () => {
  const { call, rows, service } = await startThread();
  const config = { prompt: "Look" };
  const day = new Date(service.clock.time + 86_400_000).toISOString().slice(0, 10);
  const known = { action: "create", name: "Call", config };
  await call({ ...known, run_at: `${day}T18:00` });
  expect(rows()).toMatchObject([{ run_at: Date.parse(`${day}T18:00+09:00`) }]);
  const update = { action: "update", name: "Call", schedule_timezone: "Europe/Berlin" };
  expect(await call(update)).toMatchObject({ errorText: expect.stringContaining("run_at") });
  await call({ ...update, run_at: `${day}T18:00Z` });
  expect(rows()).toMatchObject([{ run_at: Date.parse(`${day}T18:00Z`) }]);

  await call({ action: "update", name: "Call", schedule: "0 18 * * *" });
  expect(rows()).toMatchObject([{ schedule: "0 18 * * *", schedule_timezone: "Asia/Tokyo" }]);
  await call(update);
  expect(rows()).toMatchObject([{ schedule: "0 18 * * *", schedule_timezone: "Europe/Berlin" }]);
});

test("an automation runs as the member whose agent has last changed what it does", async () => {
  const { call, rows, service, thread } = await startThread();
  const { spaceId, userId } = thread.user;
  const check = { name: "Check", schedule_kind: "once", run_at: 1, enabled: 0 };
  const config = JSON.stringify({ prompt: "Look" });
  const values = { ...check, space_id: spaceId, user_id: randomUUID(), config };
  service.writeRow("automations", randomUUID(), values);
  const update = (input: object) => call({ action: "update", name: "Check", ...input });
  expect(await update({ enabled: true })).toMatchObject({ errorText: "This time has passed." });
  await update({ config: {} });
  expect(rows()).toMatchObject([values]);
  await update({ config: { prompt: "Look again" } });
  expect(rows()).toMatchObject([{ user_id: userId }]);
});
