// @vitest-environment happy-dom
import { existsSync } from "node:fs";
import { expect, onTestFinished, test, vi } from "vitest";
import { servingShell, settle } from "../testing.ts";
import { removeAndWipe } from "./wipe-account.ts";

const anna = { id: "anna", email: "anna@example.com", addedAt: 1 };

/** A service that never answers. */
function silentService() {
  const fetch = vi
    .spyOn(globalThis, "fetch")
    .mockImplementation(
      (_, request) =>
        new Promise((_, reject) => request?.signal?.addEventListener("abort", reject)),
    );
  onTestFinished(() => fetch.mockRestore());
  return fetch;
}

test("every window hears of a change, and a new one gets the account", async () => {
  const { openWindow } = servingShell();
  const first = await openWindow();
  const { accounts } = (await openWindow()).tovane;
  const changed = vi.fn();
  accounts.onChanged(changed);
  await expect(accounts.remove("")).rejects.toThrow("identityId requires raw id");
  expect([await accounts.getUserForWindow(), changed.mock.calls.length]).toEqual([null, 0]);

  await first.tovane.accounts.add(anna, "secret");
  await first.tovane.accounts.attachUserToWindow("anna");
  expect([await accounts.getToken("anna"), changed.mock.calls.length]).toEqual(["secret", 1]);
  const third = await openWindow();
  expect(await accounts.countLiveWindowsForUser("anna", first.id)).toBe(1);
  third.window.close();
  expect(await accounts.countLiveWindowsForUser("anna", first.id)).toBe(0);

  await first.tovane.accounts.attachUserToWindow(null);
  expect(await first.tovane.accounts.getUserForWindow()).toBeNull();
});

test("a wipe waits 5 s for the service, and goes on with a database that is still open", async () => {
  const fetch = silentService();
  const { host, shell, openWindow } = servingShell({ variables: { DEV_SERVER_PORT: "4000" } });
  const { accounts, app } = (await openWindow()).tovane;
  await accounts.add(anna, "secret");
  await accounts.attachUserToWindow("anna");
  const folder = shell.appData.user.root({ userId: "anna" });
  const spaces = ["home", "work"].map((space) => `persist:tovane-local-app-${space}-anna`);
  for (const partition of [...spaces, ...spaces])
    await app.createView({ tabId: crypto.randomUUID(), partition });
  // It takes a while, in which the window still shows the account.
  const clearSlowly = async () => host.clock.advance(1000);
  const cleared = ["persist:tovane-local-user-anna", ...spaces].map((partition) =>
    vi
      .spyOn(host.sessions.fromPartition(partition), "clearStorageData")
      .mockImplementation(clearSlowly),
  );
  const script = vi.spyOn(host.answers, "script").mockRejectedValueOnce(new Error("open"));

  const wiping = accounts.removeAndWipe("anna");
  await settle();
  expect(fetch.mock.calls).toMatchObject([
    ["http://127.0.0.1:4000/auth/sign-out", { headers: { Authorization: "Bearer secret" } }],
  ]);
  host.clock.advance(5000);
  await wiping;
  expect([await accounts.list(), existsSync(folder)]).toEqual([[], false]);
  expect(cleared.map((clear) => clear.mock.calls.length)).toEqual([1, 1, 1]);

  host.clock.advance(500);
  const deletions = script.mock.calls.filter(([, code]) => code.includes('Database("anna")'));
  expect(deletions).toHaveLength(2);
});

test("without an open page, a hidden one deletes the database", async () => {
  const { host, shell } = servingShell();
  const shown: boolean[] = [];
  host.answers.script = (page) => shown.push(host.windows.of(page)?.isVisible() ?? true);
  await expect(removeAndWipe(shell, "..")).rejects.toThrow("without userId");
  await removeAndWipe(shell, "anna");
  await settle();
  expect([shown, host.windows.all()]).toEqual([[false], []]);
});
