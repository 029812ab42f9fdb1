import { existsSync, mkdtempSync, readdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "vitest";
import { computerScript } from "../../../../tests/helpers/programs.ts";
import { signIn, type TestUser } from "../../sync/testing.ts";
import { ask } from "../../test-requests.ts";
import { startTestService, type TestServiceOptions } from "../../testing.ts";

const long = 60_000;
const patiently = { timeout: 20_000 };

/** A service that others can take the place of, and a member of a space there. */
async function startCloud({ onTestFinished }: TestContext, options: TestServiceOptions = {}) {
  const folder = mkdtempSync(join(tmpdir(), "cloud-"));
  onTestFinished(() => rm(folder, { recursive: true, maxRetries: 10 }));
  const all = { computerScript: await computerScript(), file: join(folder, "service.db") };
  let service = await startTestService({ ...all, ...options });
  onTestFinished(() => service.close());
  const anna = await signIn(service.url, "anna");
  return {
    clock: service.clock,
    folder,
    leave: (id: string) => {
      const sql = "SELECT id FROM computer_space_memberships WHERE computer_id = ?";
      service.writeRow(
        "computer_space_memberships",
        String(service.select(sql, [id])[0]?.id),
        null,
      );
    },
    ask: (route: string, body: object | null = null, user: TestUser = anna) => {
      const [method, path] = route.split(" ");
      const address = `${method} /spaces/${anna.spaceId}/computers/${path}`;
      return ask(service.url, address, body, user.token);
    },
    rowOf: (id: string) => service.select("SELECT * FROM computers WHERE id = ?", [id])[0],
    async restart() {
      await service.close();
      service = await startTestService({ ...all, ...options });
    },
  };
}

test.concurrent(
  "a cloud computer is prepared, stopped, and woken with its files, also after a restart",
  async (context) => {
    const { expect } = context;
    const { ask, restart, rowOf } = await startCloud(context);
    const { body } = await ask("POST create", { type: "vorn-sandbox" });
    const id: string = body.computerId;
    const run = async (cmd: string) =>
      (await ask(`POST ${id}/rpc`, { method: "process.exec", params: { cmd } })).body.result
        ?.stdout;
    const row = () => rowOf(id);
    expect(row()).toMatchObject({ type: "vorn-sandbox", provider_phase: "preparing" });
    const online = {
      provider_phase: "ready",
      connection_state: "online",
      lifecycle_operation: "idle",
    };
    await expect.poll(row, patiently).toMatchObject(online);
    expect(await run("echo kept > note; cat note")).toBe("kept\n");

    const stopping = ask(`POST ${id}/stop`);
    await expect.poll(row).toMatchObject({ lifecycle_operation: "stopping" });
    expect((await stopping).status).toBe(200);
    const stopped = { connection_state: "offline", lifecycle_operation: "stopped" };
    expect(row()).toMatchObject(stopped);
    expect((await ask(`POST ${id}/rpc`, { method: "process.exec" })).status).toBe(503);

    await restart();
    expect(row()).toMatchObject(stopped);
    expect((await ask(`POST ${id}/wake`)).status).toBe(200);
    expect(row()).toMatchObject(online);
    expect(await run("cat note")).toBe("kept\n");

    const before = await run("echo $PPID");
    expect((await ask(`POST ${id}/repair`)).status).toBe(200);
    expect(row()).toMatchObject(online);
    expect(await run("echo $PPID")).not.toBe(before);

    await restart();
    // It goes on by itself, or as soon as somebody needs it.
    expect(await run("cat note")).toBe("kept\n");
  },
  long,
);

test.concurrent("with its last space a cloud computer goes, and all on its disk", async (context) => {
  const { expect } = context;
  const { ask, folder, leave, rowOf } = await startCloud(context);
  const create = async () => (await ask("POST create", { type: "vorn-sandbox" })).body.computerId;
  // One is deleted while it is still prepared.
  leave(await create());
  const computerId = await create();
  await expect.poll(() => rowOf(computerId), patiently).toMatchObject({ provider_phase: "ready" });
  const disks = () => readdirSync(join(folder, "computers"));
  await expect.poll(disks, patiently).toEqual([computerId]);
  const disk = join(folder, "computers", computerId);
  const late = join(folder, "late");
  const lateWriter = `trap '' HUP; trap 'sleep 0.5; mkdir -p ${disk}/cache; touch ${late}; exit' TERM; touch begun; while :; do sleep 0.05; done`;
  const cmd = `setsid sh -c "${lateWriter}" > /dev/null 2>&1 & while [ ! -e begun ]; do sleep 0.05; done`;
  await ask(`POST ${computerId}/rpc`, { method: "process.exec", params: { cmd } });
  leave(computerId);
  expect(rowOf(computerId)).toMatchObject({ connection_state: "offline", space_ids: "[]" });
  await expect.poll(() => existsSync(late), patiently).toBe(true);
  await expect.poll(disks, patiently).toEqual([]);
});

test.concurrent("a computer that does not start says so", async (context) => {
  const { expect } = context;
  const computerScript = "/dev/null";
  const { ask, clock, rowOf } = await startCloud(context, { computerScript, timers: "manual" });
  const { computerId } = (await ask("POST create", { type: "vorn-sandbox" })).body;
  const inTime = () => {
    clock.advance(5000);
    return rowOf(computerId);
  };
  const provider_message = "The computer did not start.";
  await expect
    .poll(inTime, patiently)
    .toMatchObject({ provider_phase: "failed", provider_message });

  const waking = ask(`POST ${computerId}/wake`);
  await expect.poll(inTime, patiently).toMatchObject({ lifecycle_operation: "stopped" });
  expect(await waking).toMatchObject({ status: 504, body: { error: provider_message } });
  expect(rowOf(computerId)).toMatchObject({ lifecycle_operation_error: provider_message });
});
