/*
 * Checks what setup actions leave in the computer's record, its row and the toasts, above all when
 * the service fails. The test panel collects requests and toasts, and its database is a mock whose
 * updates can be counted.
 */
import { expect, test, vi } from "vitest";
import { openTestPanel } from "../testing.ts";

test("an installation that can't start says why until there is a display", async () => {
  const { changeRow, panel, requests, runtime, toasts } = await openTestPanel(() => {
    throw new Error("The lifecycle is already owned by another request.");
  });
  const record = panel.recordOf("c");
  const { setup } = panel.actions;
  setup.triggerInstallDeps("c");
  // The first installation is still under way, so this call is ignored, which the single request
  // below proves.
  setup.triggerInstallDeps("c");
  const reason = "Setup is already running. This computer will update when it finishes.";
  // `triggerInstallDeps` returns no promise to await, so the outcome has to be polled for.
  await vi.waitFor(() => expect(record.setupError).toBe(reason));
  expect(requests).toHaveLength(1);
  expect(toasts).toEqual([`error: Couldn't start install: ${reason}`]);
  // The start time is written before the request and set back to null after the toast, so the last
  // update is the one to look at.
  await vi.waitFor(() =>
    expect(vi.mocked(runtime.db.update).mock.lastCall?.[1]).toEqual({
      dependencies_install_started_at: null,
    }),
  );
  // A row with a display clears the error, and losing the display again must not bring it back.
  changeRow({ display_available: 1 });
  changeRow({ display_available: 0 });
  expect(record.setupError).toBeNull();
});

test.each([true, false])("a password that is taken: %s", async (success) => {
  const { panel, runtime } = await openTestPanel(() => ({ success }));
  expect(await panel.actions.setup.configureAutoLogin("c", "secret")).toBe(success);
  // The row may say "configured" only after the computer took the password, so a refusal writes
  // nothing.
  expect(runtime.db.update).toHaveBeenCalledTimes(success ? 1 : 0);
});

test("a login that could not be taken back is still shown, and a toast says so", async () => {
  const { panel, runtime, toasts } = await openTestPanel(() => {
    throw new Error("offline");
  });
  await panel.actions.setup.revokeAutoLogin("c");
  expect(runtime.db.update).not.toHaveBeenCalled();
  expect(toasts).toEqual(["error: Connection error. Is the computer online?"]);
});

test("a password that never reached the computer is not called wrong", async () => {
  const { panel } = await openTestPanel(() => {
    throw new Error("offline");
  });
  // False would mean a wrong password, so a failed request has to reject instead.
  await expect(panel.actions.setup.configureAutoLogin("c", "secret")).rejects.toThrow("offline");
});
