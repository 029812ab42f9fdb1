/*
 * Plays a device's desktop program against a running test service and follows one update from the
 * first check to the restart. The fake computer answers from a table that the test changes between
 * steps, while results are read from the replies to requests or from the computer's row. Timers
 * are manual, so the wait for a shell to end takes no real time.
 */
import { expect, onTestFinished, test } from "vitest";
import type { AppUpdateReport } from "#shared/types/updates.ts";
import { signIn } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";
import { openTestComputer, registerDevice } from "./testing.ts";

test("the desktop program of a device is asked for its updates, and tells of them", async () => {
  const service = await startTestService({ timers: "manual" });
  onTestFinished(service.close);
  const anna = await signIn(service.url, "anna");
  const { id: computerId, machineToken: token } = await registerDevice(service.url, anna);
  const report: AppUpdateReport = {
    status: "not-available",
    version: "1.0.0",
    reason: null,
    lastChangedAt: 1,
    appVersion: "1.0.0",
    pendingUpdate: false,
  };
  const newer = { version: "2.0.0", pendingUpdate: true };
  // Looked up when a question arrives, so a later assignment changes what the device says next.
  const answers: Record<string, unknown> = {
    "app.checkForUpdates": { ok: true },
    "app.updateState": report,
    "app.ensureLatestVersion": { ok: true, status: "restart_requested", version: "2.0.0" },
    "daemon.canRestartNow": { ok: false, reason: "A shell runs." },
  };
  const asked: string[] = [];
  const device = await openTestComputer(
    service.url,
    { computerId, token },
    ({ id, method }, send) => {
      asked.push(method);
      send({ type: "rpc-response", id, result: answers[method] });
    },
  );
  const request = async (route: string) => {
    const path = `POST /spaces/${anna.spaceId}/computers/${computerId}/${route}`;
    return (await ask(service.url, path, { kind: "tovane" }, anna.token)).body.result.state;
  };
  // What the device tells unasked has no reply to inspect, so the stored state is read from the
  // row.
  const told = () => {
    const [row] = service.select("SELECT update_state FROM computers WHERE id = ?", [computerId]);
    return JSON.parse(String(row?.update_state));
  };

  expect(await request("check-updates")).toMatchObject({ phase: "up-to-date" });
  answers["app.checkForUpdates"] = { ok: false, reason: "Try again later." };
  expect(await request("check-updates")).toMatchObject({
    phase: "error",
    error: "Try again later.",
  });
  // The spread order matters: version 2.0.0 replaces 1.0.0, while appVersion stays. Status
  // "available" becomes phase "downloading", and availableVersion appears because pendingUpdate is
  // true.
  device.send({ type: "app-update", state: { ...report, ...newer, status: "available" } });
  const loading = { kind: "tovane", phase: "downloading", availableVersion: "2.0.0" };
  await expect.poll(told).toMatchObject({ ...loading, installedAppVersion: "1.0.0" });

  // It restarts once nobody works there.
  answers["app.checkForUpdates"] = { ok: true };
  answers["app.updateState"] = { ...report, ...newer, status: "downloaded" };
  // The device refuses to restart for now, so the state comes back without a restart and a later
  // check is scheduled.
  expect(await request("ensure-latest")).toMatchObject({ phase: "downloaded" });
  expect(asked).not.toContain("app.ensureLatestVersion");
  answers["daemon.canRestartNow"] = { ok: true };
  // Exactly the 2000 ms between two checks for shells. The device now agrees, is asked to install,
  // and its answer with a version sets applying; this runs through several promises, hence the
  // polling.
  service.clock.advance(2000);
  await expect.poll(told).toMatchObject({ phase: "downloaded", applying: true });
  device.socket.close();
});
