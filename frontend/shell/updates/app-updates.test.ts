import { expect, test, vi } from "vitest";
import type { UpdateEvents } from "#platform/desktop/contract.ts";
import { noLosses } from "#shared/types/shell-dialogs.ts";
import { argumentsOf, printedLines, servingShell, settle } from "../testing.ts";
import { safeUpdateErrorMessage } from "./update-errors.ts";

const info = { version: "2.0.0", releaseNotes: "## News" };
const laterText = "Tovane could not check for updates. Try again later.";

/** Answers for the program of the device, which says whether it can restart. */
function updatedShell(variables = {}) {
  printedLines();
  const serving = servingShell({ isPackaged: true, variables });
  const { host, shell } = serving;
  vi.spyOn(console, "info").mockReturnValue();
  const canRestart = vi.fn<() => Promise<unknown>>(async () => ({ ok: true }));
  shell.daemon.call = canRestart;
  shell.updates.installAppUpdateRpc();
  shell.updates.setupAutoUpdater();
  const ask = (method: string) => shell.daemon.localMethods.get(method)?.({});
  const installs = () => argumentsOf(host, "quitAndInstall");
  const heardBy = (page: unknown) =>
    host.calls
      .filter(
        ({ target, name, args }) =>
          target === page && name === "send" && args[0] === "update:status",
      )
      .map(({ args }) => (args[1] as { status: string }).status);
  const fire = <Name extends keyof UpdateEvents>(name: Name, ...values: UpdateEvents[Name]) =>
    host.fire(host.updates, name, ...values);
  return { ...serving, ask, canRestart, installs, heardBy, fire };
}

test("all windows hear how a check goes, and one that comes or asks later how it stands", async () => {
  const { host, shell, fire, heardBy } = updatedShell();
  const [first, second] = [shell.openWindow(), shell.openWindow()];
  await settle();
  fire("checking");
  fire("available", info);
  fire("progress", 40);
  fire("downloaded", info);
  const all = ["checking", "available", "downloading", "downloaded"];
  expect([first, second].map(({ window }) => heardBy(window.page))).toEqual([all, all]);

  const { page } = shell.openWindow().window;
  await settle();
  for (const question of ["update:tellLast", "update:checkNow"])
    await host.transportOf(page).request(question);
  expect(heardBy(page)).toEqual(["downloaded", "downloaded"]);
});

test("relaunches at once, unless that would end a shell: then it asks, and says that it waits", async () => {
  const { host, shell, fire, installs, heardBy } = updatedShell();
  const { window } = shell.openWindow();
  window.show();
  await settle();
  fire("downloaded", info);
  const transport = host.transportOf(window.page);
  const listLosses = vi.spyOn(shell.quitConfirmation, "listLosses");
  listLosses.mockResolvedValue({ ...noLosses, endingShells: ["vim"] });
  await transport.request("update:installNow");
  await settle();
  expect(installs()).toEqual([]);
  transport.message("quit:cancel");
  expect(heardBy(window.page)).toEqual(["downloaded", "downloaded"]);
  await transport.request("update:installNow");
  transport.message("quit:quit-app");
  expect(installs()).toEqual([[false, true]]);
  listLosses.mockResolvedValue(noLosses);
  fire("error", new Error("No network"));
  await transport.request("update:installNow");
  expect(installs()).toHaveLength(2);

  fire("not-available");
  await transport.request("update:installNow");
  expect(installs()).toHaveLength(2);
  expect(heardBy(window.page).slice(-2)).toEqual(["not-available", "not-available"]);
});

test("without anybody there it installs when the device allows it, or after the longest wait", async () => {
  for (const [answers, waits] of [
    [[{ ok: false, reason: "A shell runs." }, { ok: true }], 2],
    [[{ ok: false }, new Error("Nobody answers"), { ok: false }], 3],
  ] as const) {
    const variables = {
      TOVANE_MODE: "computer",
      TOVANE_COMPUTER_RESTART_POLL_MS: "1000",
      TOVANE_COMPUTER_RESTART_CAP_MS: "3000",
    };
    const { host, fire, canRestart, installs, ask } = updatedShell(variables);
    for (const answer of answers) {
      if (answer instanceof Error) canRestart.mockRejectedValueOnce(answer);
      else canRestart.mockResolvedValueOnce(answer);
    }
    fire("downloaded", info);
    expect(ask("app.updateState")).toMatchObject({
      status: "restart-pending",
      pendingUpdate: true,
    });
    fire("downloaded", info);
    for (let waited = 1; waited <= waits; waited++) {
      expect(installs()).toEqual([]);
      host.clock.advance(1000);
      await settle();
    }
    expect(installs()).toEqual([[true, true]]);
    expect(ask("app.updateState")).toMatchObject({ status: "restarting", version: "2.0.0" });
  }
});

test("without anybody there it does not restart for what was withdrawn", async () => {
  const variables = { TOVANE_MODE: "computer", TOVANE_COMPUTER_RESTART_POLL_MS: "1000" };
  const { host, fire, installs, ask } = updatedShell(variables);
  fire("downloaded", info);
  fire("not-available");
  host.clock.advance(1000);
  await settle();
  expect([installs(), ask("app.updateState")]).toEqual([
    [],
    expect.objectContaining({ status: "not-available", pendingUpdate: false }),
  ]);
  fire("downloaded", info);
  host.clock.advance(1000);
  await settle();
  expect(installs()).toHaveLength(1);
});

test("a pause or a limit below 1 counts as unset", async () => {
  const variables = {
    TOVANE_MODE: "computer",
    TOVANE_COMPUTER_RESTART_POLL_MS: "-1",
    TOVANE_COMPUTER_RESTART_CAP_MS: "0",
  };
  const { host, fire, canRestart, installs } = updatedShell(variables);
  canRestart.mockResolvedValue({ ok: false });
  fire("downloaded", info);
  host.clock.advance(59_000);
  await settle();
  expect(canRestart).not.toHaveBeenCalled();
  host.clock.advance(1000);
  await settle();
  expect([canRestart.mock.calls.length, installs()]).toEqual([1, []]);
});

test("the device's program gets each outcome as a record", async () => {
  const { host, fire, ask, installs } = updatedShell();
  const broken = new Error("500 Server Error\nx-request-id: 7\n at check");
  for (const [event, outcome] of [
    [() => fire("not-available"), { ok: true, status: "already_current" }],
    [() => fire("error", broken), { ok: false, status: "update_failed", reason: laterText }],
    [
      () => host.clock.advance(600_000),
      { ok: false, status: "update_failed", reason: "update check timed out after 600000ms" },
    ],
    [() => fire("downloaded", info), { ok: true, status: "restart_requested", version: "2.0.0" }],
  ] as const) {
    const answer = ask("app.ensureLatestVersion");
    event();
    expect(await answer).toEqual(outcome);
  }
  host.clock.advance(50);
  expect(installs()).toEqual([[false, true]]);
  host.updates.check = () => Promise.reject(broken);
  expect(await ask("app.checkForUpdates")).toEqual({ ok: false, reason: laterText });

  const { shell } = servingShell();
  shell.updates.installAppUpdateRpc();
  const none = await shell.daemon.localMethods.get("app.ensureLatestVersion")?.({});
  expect(none).toMatchObject({ ok: false, status: "update_unavailable" });
});

test("an installation that takes no signed update is to be replaced", () => {
  const text = safeUpdateErrorMessage(new Error("The code signature of version 2 is not valid."));
  expect(text).toMatch(/^This Tovane install cannot update itself\. Reinstall from https?:.+\.$/);
});
