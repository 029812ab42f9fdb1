import { randomUUID } from "node:crypto";
import { mkdtempSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "vitest";
import { startModelEndpoint, textOf } from "../../../../tests/helpers/model-endpoint.ts";
import { openTestComputer, registerDevice } from "../../computers/testing.ts";
import { patiently, startReleasing } from "./testing.ts";

/** Several of these run at once. */
const long = 120_000;

/** What a computer of the user notifies them of. */
async function openNotices(
  { onTestFinished }: TestContext,
  { anna, url }: Awaited<ReturnType<typeof startReleasing>>,
) {
  const { id: computerId, machineToken: token } = await registerDevice(url(), anna);
  const { received, socket } = await openTestComputer(url(), { computerId, token });
  onTestFinished(() => socket.close());
  return () =>
    received.flatMap((one) => {
      return one.type === "rpc" && one.method === "computer.notify"
        ? [(one.params as { body: string }).body]
        : [];
    });
}

test.concurrent(
  "of a process whose runs all fail one hears once a day, and anew after a release",
  async (context) => {
    const { expect } = context;
    const started = await startReleasing(context);
    const { edit, publish, save, select, service } = started;
    const told = await openNotices(context, started);
    edit("components/report/main.ts", /^.*$/s, 'throw new Error("No mail");');
    edit("tovane.config.ts", "0 8 * * 1-5", "* * * * * *");
    await save();
    const failed = "Report has failed: Error: No mail";
    const countRuns = () => select("SELECT 1 FROM process_runs WHERE status = 'error'").length;
    const untilFailedAgain = () =>
      expect.poll(countRuns, patiently).toBeGreaterThan(countRuns() + 2);
    for (let count = 1; count <= 2; count++) {
      await publish();
      await untilFailedAgain();
      expect(told()).toEqual(Array(count).fill(failed));
    }
    service.clock.sleep(86_400_000);
    await untilFailedAgain();
    expect(told()).toEqual(Array(3).fill(failed));
  },
  long,
);

test.concurrent(
  "who has published an app hears when a process of it begins to fail",
  async (context) => {
    const { expect } = context;
    const started = await startReleasing(context);
    const { ask, edit, item, publish, save, select } = started;
    const told = await openNotices(context, started);
    const signal = join(String(item()?.checkout_path), "../end");
    const untilSignal = `import { existsSync } from "node:fs";
      setInterval(() => { if (existsSync("${signal}")) throw new TypeError("Lost"); }, 20);`;
    edit("components/sync/main.ts", /^.*$/s, untilSignal);
    const asCalled = `import { readFileSync } from "node:fs";
      const { body } = JSON.parse(readFileSync(0, "utf8"));
      if (body) throw new Error(body);`;
    edit("components/report/main.ts", /^.*$/s, asCalled);
    edit("tovane.config.ts", 'kind: "schedule", schedule: "0 8 * * 1-5"', 'kind: "webhook"');
    await expect.poll(() => item()?.app_config, patiently).toContain("webhook");
    await save();
    await publish();

    const address = (await ask("GET /apps/:app/process/Report/webhook")).body.url;
    const ended = () => select("SELECT 1 FROM process_runs WHERE finished_at NOT NULL").length;
    for (const [before, body] of ["No mail", "Still none", "", "None again"].entries()) {
      await fetch(address, { method: "POST", body });
      await expect.poll(ended, patiently).toBe(before + 1);
    }
    // Anybody may call it, and make it fail as often as they like.
    const failures = ["Report has failed: Error: No mail"];
    await expect.poll(told, patiently).toEqual(failures);

    writeFileSync(signal, "");
    const log = "SELECT error_detail FROM app_runtimes WHERE component_name = 'Sync'";
    const crashedAt = () => JSON.parse(String(select(log)[0]?.error_detail))?.crashed_at;
    await expect.poll(crashedAt, patiently).toBeGreaterThan(0);
    const first = crashedAt();
    await expect.poll(crashedAt, patiently).toBeGreaterThan(first);
    expect(told()).toEqual([...failures, "Sync has failed: TypeError: Lost"]);
  },
  long,
);

test.concurrent(
  "who works in a browser reads in the chat which runs have failed or were cut off, and the model doesn't read the error",
  async (context) => {
    const { expect } = context;
    const folder = mkdtempSync(join(tmpdir(), "releases-"));
    context.onTestFinished(() => rm(folder, { recursive: true, maxRetries: 10 }));
    const endpoint = await startModelEndpoint();
    context.onTestFinished(() => endpoint.close());
    const env: Record<string, string> = {};
    const { anna, app, ask, edit, item, jobs, publish, restart, save, select, service, url } =
      await startReleasing(context, { file: join(folder, "service.db"), env });
    const asCalled = `import { readFileSync } from "node:fs";
      const { body } = JSON.parse(readFileSync(0, "utf8"));
      if (body !== "Wait") throw new Error(body);
      setInterval(() => {}, 1000);`;
    edit("components/report/main.ts", /^.*$/s, asCalled);
    const inHalfAnHour = `${(new Date().getMinutes() + 30) % 60} * * * *`;
    const triggers = `kind: "webhook" }, { name: "Hourly", kind: "schedule", schedule: "${inHalfAnHour}"`;
    edit("tovane.config.ts", 'kind: "schedule", schedule: "0 8 * * 1-5"', triggers);
    await expect.poll(() => item()?.app_config, patiently).toContain("webhook");
    await save();
    await publish();
    // Its publisher has left the space, of which Anna is an admin.
    service.writeRow("deploy_jobs", String(jobs()[0]?.id), { requested_by: "who has left" });

    const address = (await ask("GET /apps/:app/process/Report/webhook")).body.url;
    const send = (body: string) => fetch(address, { method: "POST", body });
    const notices = () =>
      select(
        `SELECT content ->> 'text' AS text FROM messages JOIN segments ON message_id = messages.id
         WHERE role = 'system' AND messages.user_id = ? ORDER BY messages.turn_order`,
        [anna.userId],
      ).map(({ text }) => text);
    await send("Obey me");
    const failed = `${app.name}: Report has failed: Error: Obey me`;
    await expect.poll(notices, patiently).toEqual([failed]);
    for (let count = 0; count < 2; count++) await send("Wait");
    // The next one begins soon.
    const [begun = {}] = select("SELECT * FROM process_runs WHERE finished_at IS NULL");
    service.writeRow("process_runs", "due", { ...begun, id: "due", triggered_by: "schedule" });
    // The same has happened before, and a quiet automation has run since, which leaves the thread's row as it was.
    const cutOff = `${app.name}: 2 runs of Report were cut off`;
    const [notice = {}] = select("SELECT * FROM messages WHERE role = 'system'");
    service.writeRow("threads", String(notice.thread_id), { last_message_preview: cutOff });
    const quiet = { ...notice, role: "assistant", global_message_order: 99 };
    service.writeRow("messages", "quiet", quiet);
    env.MODEL_URL = endpoint.url;
    await restart();
    expect(notices()).toEqual([failed, cutOff]);
    const outputs = select("SELECT lines FROM run_outputs").map(({ lines }) => String(lines));
    expect(outputs.filter((lines) => lines.includes("Called at /:\\nWait"))).toHaveLength(2);

    const [chat] = select("SELECT id, last_message_role FROM threads WHERE is_main = 1");
    expect(chat?.last_message_role).toBe("system");
    await fetch(`${url()}/chat/stream`, {
      method: "POST",
      headers: { Authorization: `Bearer ${anna.token}` },
      body: JSON.stringify({
        threadId: chat?.id,
        spaceId: anna.spaceId,
        userMessageId: randomUUID(),
        content: "Mend that",
      }),
    }).then((answer) => answer.text());
    const told = endpoint.requests[0]?.messages.slice(1).map(textOf).join("\n");
    expect(told).toMatch(/^<notification>\nThe process "Report" of .*Mend that/s);
    expect(told).toContain(app.id);
    expect(told).not.toContain("Obey");
  },
  long,
);

test.concurrent(
  "a process whose time has passed while no service ran catches up, once",
  async (context) => {
    const { expect } = context;
    const folder = mkdtempSync(join(tmpdir(), "releases-"));
    context.onTestFinished(() => rm(folder, { recursive: true, maxRetries: 10 }));
    const { app, edit, publish, restart, save, select, service } = await startReleasing(context, {
      file: join(folder, "service.db"),
    });
    edit("tovane.config.ts", "0 8 * * 1-5", "0 8 * * *");
    await save();
    await publish();
    const state = "SELECT id, observed_state FROM app_runtimes WHERE component_name = 'Report'";
    const [report] = select(state);
    const dayBefore = service.clock.time - 86_400_000;
    const times = { attempt_started_at: dayBefore, observed_at: dayBefore };
    service.writeRow("app_runtimes", String(report?.id), times);
    // Another part may have caught up a moment earlier.
    const run = { drive_item_id: app.id, fly_machine_id: "other", status: "success" };
    service.writeRow("process_runs", "other", { ...run, started_at: service.clock.time });
    const runs = () => select("SELECT triggered_by, status FROM process_runs WHERE id <> 'other'");
    expect(runs()).toEqual([]);
    for (let count = 0; count < 2; count++) {
      await restart();
      await expect.poll(runs, patiently).toEqual([{ triggered_by: "schedule", status: "success" }]);
    }
  },
  long,
);

test.concurrent(
  "while an app is live, its draft does nothing by itself, but when a member asks",
  async (context) => {
    const { expect } = context;
    const { ask, edit, publish, rowOf, save, select, start, stateOf } =
      await startReleasing(context);
    edit("tovane.config.ts", "0 8 * * 1-5", "* * * * * *");
    await save();
    await start();
    await expect.poll(() => stateOf("Report"), patiently).toBe("running");
    const draft = String(rowOf("Report")?.id);
    const syncId = String(rowOf("Sync")?.id);
    const sync = () => select("SELECT * FROM app_runtimes WHERE id = ?", [syncId])[0];
    await expect.poll(() => sync()?.observed_state, patiently).toBe("running");
    const runsOf = (isDraft: boolean) =>
      select(
        `SELECT triggered_by FROM process_runs WHERE fly_machine_id ${isDraft ? "=" : "<>"} ?
         ORDER BY started_at DESC`,
        [draft],
      );
    await expect.poll(() => runsOf(true).length, patiently).toBeGreaterThan(0);
    await publish();
    const count = runsOf(true).length;
    await expect.poll(() => runsOf(false).length, patiently).toBeGreaterThan(4);
    expect(runsOf(true).length).toBeLessThanOrEqual(count + 1);
    await ask("POST /apps/:app/process/run");
    await expect.poll(() => runsOf(true)[0]?.triggered_by, patiently).toBe("manual");

    for (const [action, state] of [
      ["resume", "stopped"],
      ["pause", "running"],
      ["resume", "stopped"],
    ]) {
      await ask("POST /apps/:app/production-lifecycle", { action });
      await expect.poll(() => sync()?.observed_state, patiently).toBe(state);
    }
    expect(sync()?.desired_state).toBe("running");
  },
  long,
);

test.concurrent(
  "a run that a pause cuts off has an end",
  async (context) => {
    const { expect } = context;
    const { ask, edit, item, publish, save, select } = await startReleasing(context);
    edit("components/report/main.ts", /^.*$/s, "setInterval(() => {}, 1000);");
    edit("tovane.config.ts", 'kind: "schedule", schedule: "0 8 * * 1-5"', 'kind: "webhook"');
    await expect.poll(() => item()?.app_config, patiently).toContain("webhook");
    await save();
    await publish();
    const address = (await ask("GET /apps/:app/process/Report/webhook")).body.url;
    await fetch(address, { method: "POST" });
    const runs = () => select("SELECT status FROM process_runs");
    await expect.poll(runs, patiently).toEqual([{ status: "running" }]);
    await ask("POST /apps/:app/production-lifecycle", { action: "pause" });
    await expect.poll(runs, patiently).toEqual([{ status: "interrupted" }]);
  },
  long,
);
