import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { computerScript } from "../../../tests/helpers/programs.ts";
import type { TestService } from "../contract.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

/** Each look moves the service's clock, which must not run far ahead of the programs that it waits for. */
const patiently = { timeout: 20_000, interval: 50 };

let service: TestService;
let anna: TestUser;
let computerId: string;

beforeAll(async () => {
  // A computer is online 2 s after it was made, and its clock is the machine's.
  const options = { build: 202701011234, computerScript: await computerScript() };
  service = await startTestService({ ...options, timers: "manual" });
  service.clock.time = Date.now() + 3_600_000;
  anna = await signIn(service.url, "anna");
  computerId = (await askSpace("POST create", { type: "vorn-sandbox" })).body.computerId;
  await vi.waitFor(() => expect(rowInTime()).toMatchObject({ provider_phase: "ready" }), patiently);
});
afterAll(() => service.close());

function askSpace(route: string, body?: object) {
  const address = route.replace(" ", ` /spaces/${anna.spaceId}/computers/`);
  return ask(service.url, address, body, anna.token);
}

async function call(method: string, params: object = {}) {
  return (await askSpace(`POST ${computerId}/rpc`, { method, params })).body;
}

function row() {
  return service.select("SELECT * FROM computers WHERE id = ?", [computerId])[0];
}

function rowInTime() {
  service.clock.advance(500);
  return row();
}

test("a computer is ready for the agent once it has a browser, and says what it lacks", async () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  const restartWith = async (path: string) => {
    vi.stubEnv("CHROMIUM_PATH", path);
    await askSpace(`POST ${computerId}/repair`);
  };
  await restartWith("/missing");
  expect((await call("setup.install-deps")).error).toContain("chromium");
  expect(row()).toMatchObject({ display_available: null });
  await restartWith(process.execPath);
  expect(await call("setup.install-deps")).toMatchObject({ success: true });
  expect(row()).toMatchObject({ display_available: 1, dependencies_installed: 1 });

  const configure = async (password: string) =>
    (await call("setup.configure-auto-login", { password })).success;
  expect([await configure("wrong"), await configure("right")]).toEqual([false, true]);
}, 30_000);

test("a newer build of the service has an older daemon start anew once the last shell has ended, and never again", async () => {
  const ask = async (route: string, kind = "daemon") =>
    (await askSpace(`POST ${computerId}/${route}`, { kind })).body.result.state;
  const told = () => JSON.parse(String(rowInTime()?.update_state));
  expect(await ask("check-updates", "tovane")).toMatchObject({ phase: "up-to-date" });
  const available = { phase: "available", availableVersion: "202701011234" };
  expect(await ask("check-updates")).toMatchObject(available);
  expect(await ask("ensure-latest")).toMatchObject({ ...available, phase: "downloading" });
  await expect.poll(told, patiently).toMatchObject({ phase: "downloaded" });

  await call("terminal.spawn", { sessionId: "shell", command: "sleep 600" });
  const waiting = await ask("ensure-latest");
  expect([waiting.phase, waiting.applying]).toEqual(["downloaded", undefined]);
  await askSpace("DELETE terminals/shell");
  await expect.poll(told, patiently).toMatchObject({ phase: "up-to-date" });
  // This one is of another checkout, which has not changed.
  expect(row()).toMatchObject({
    current_daemon_version: "1",
    lifecycle_operation: "idle",
    connection_state: "online",
  });
  expect(await ask("ensure-latest")).toMatchObject({ phase: "up-to-date" });
}, 30_000);

test("shells without a row end, and rows without a shell go", async () => {
  for (const sessionId of ["known", "orphan"]) await call("terminal.spawn", { sessionId });
  const values = { space_id: anna.spaceId, computer_id: computerId, created_at: 1 };
  for (const id of ["known", "gone"]) service.writeRow("terminal_sessions", id, values);
  const { body } = await askSpace(`POST ${computerId}/terminals/reconcile`);
  expect(body.summary).toEqual({ killedOrphans: 1, markedDisconnected: 1 });
  expect(service.select("SELECT id FROM terminal_sessions")).toEqual([{ id: "known" }]);
  const shells = async () =>
    (await call("terminal.list")).result.map(({ id }: { id: string }) => id);
  await expect.poll(shells).toEqual(["known"]);
});
