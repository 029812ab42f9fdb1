/*
 * Checks how the desktop program's device joins its user's space, is reached from there, and
 * leaves it. The first journey breaks one link after another: the registration, the background
 * process, the program and finally the service. The second disconnects the device by hand and adds
 * it again. Both read the state through listedDevices, whose empty list means that no device is
 * shown, and the first runs commands through run, which turns a failure into its message so that
 * it can be compared like output.
 */
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import type { DesktopProgram } from "../../helpers/desktop-program.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { chooseInAccountMenu } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { messageBox, textIn } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/** What the open settings say of the user's devices. */
async function listedDevices(page: Page): Promise<string[]> {
  const computers = page.getByRole("region", { name: "Computers" });
  const devices = computers.getByRole("group").filter({ hasText: /This device|Device running/ });
  // One text for each device, so a single comparison checks both how many there are and their
  // states.
  return devices.getByRole("status").allInnerTexts();
}

/** What a command prints on this device, or why it can't. */
function run(page: Page, computerId: string, command: string) {
  return page.evaluate(
    ([id, cmd]) =>
      window.__TOVANE_RUNTIME__?.computer.exec(id, cmd).then(
        ({ stdout }) => stdout.trim(),
        ({ message }) => message,
      ),
    [computerId, command] as const,
  );
}

/** As the system does when it lacks memory. */
function killDaemon({ home }: DesktopProgram) {
  // The home folder in the pattern picks the process of this desktop and leaves those of others
  // alone. If there is none, pgrep exits with an error and execFileSync throws, so nothing is
  // killed by mistake.
  const daemon = `computer.js --device --home ${home}`;
  const [pid] = execFileSync("pgrep", ["-f", daemon], { encoding: "utf8" }).split("\n");
  process.kill(Number(pid), "SIGKILL");
}

journey(
  "the device of the program joins its user's space, and other devices reach it",
  async ({ page: browser, ownDesktop: desktop, ownService, expect }) => {
    // This journey makes the service fail and stops it in the end, so it needs one that no other
    // journey shares.
    const { url } = ownService;
    const email = await desktop.storeAccount();
    const { spaceId } = await signIn(browser, { email, url });
    await openSettings(browser);
    const path = `/spaces/${spaceId}/computers/register`;
    // Set before the program starts, so that its very first registration already fails.
    await ask(url, "POST /dev/faults", { method: "POST", path, status: 500 });
    const program = await desktop.start();
    const error = () =>
      program.evaluate(() => Object(window.__TOVANE_RUNTIME__?.computer).registration?.lastError);
    await expect.poll(error).toBe("http:500");
    await openSettings(program);
    expect([await listedDevices(browser), await listedDevices(program)]).toEqual([[], []]);

    // Zero times lifts the fault. Nobody presses anything after this: the program has to register
    // again by itself.
    await ask(url, "POST /dev/faults", { method: "POST", path, times: 0 });
    await expect.poll(() => listedDevices(browser)).toEqual(["Online"]);
    await expect.poll(() => listedDevices(program)).toEqual(["Online"]);
    const id = await program.evaluate(
      () => window.__TOVANE_RUNTIME__?.computer.deviceComputerId ?? "",
    );
    expect(await run(browser, id, "echo $((6 * 7))")).toBe("42");

    const marks = [browser, program].map((page, index) => ({
      page,
      path: join(desktop.folder, `running-${index}`),
    }));
    // Not awaited yet: the background process must die while both commands are still running.
    const running = Promise.all(
      marks.map(({ page, path }) => run(page, id, `touch ${path}; sleep 30`)),
    );
    await expect.poll(() => marks.every(({ path }) => existsSync(path))).toBe(true);
    killDaemon(desktop);
    // In the order of marks: the browser reports a lost connection, the program its own background
    // service.
    expect(await running).toEqual([
      "The connection to the computer was lost.",
      "Tovane background service is reconnecting. Try again in a moment.",
    ]);
    for (const page of [browser, program]) {
      // Nothing here restarts the background process, so an answer means that it came back by
      // itself.
      await expect.poll(() => run(page, id, "echo again")).toBe("again");
    }

    await desktop.quit();
    await expect.poll(() => listedDevices(browser)).toEqual(["Offline"]);
    expect(await run(browser, id, "echo")).toBe("The computer is offline.");
    const second = await desktop.start();
    await expect.poll(() => listedDevices(browser)).toEqual(["Online"]);
    await ownService.stop();
    // With the service gone, the program still reaches the device it runs on.
    await expect.poll(() => run(second, id, "echo alone")).toBe("alone");
  },
);

journey(
  "a device that is disconnected leaves its user at work, and stays away until it is added",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await openSettings(page);
    await expect.poll(() => listedDevices(page)).toEqual(["Online"]);
    await page.keyboard.press("Escape");
    // Left unsent, to show that disconnecting the device doesn't disturb what the user was
    // writing.
    const draft = "written on";
    await messageBox(page).fill(draft);

    await chooseInAccountMenu(page, "Switch account", "Manage accounts");
    await page
      .getByRole("button", { name: /^Options for/ })
      .last()
      .click();
    const panels = await panelsOf(page);
    await panels.getByRole("menuitem", { name: "Disconnect" }).click();
    await panels.getByRole("dialog").getByRole("button", { name: "Disconnect" }).click();
    await page.getByText("Computer disconnected").waitFor();
    await page.getByRole("button", { name: "Home" }).last().click();
    expect(await textIn(messageBox(page))).toBe(draft);

    await openSettings(page);
    // The user is still logged in here, yet the device is no longer listed.
    await expect.poll(() => listedDevices(page)).toEqual([]);

    await desktop.quit();
    const next = await desktop.start();
    await openSettings(next);
    await next.getByRole("button", { name: "Add computer" }).click();
    const adding = (await panelsOf(next)).getByRole("menuitem", { name: "Add this computer" });
    await adding.waitFor();
    // Read only once the menu offers to add this computer, so the empty list is not just that of a
    // page still loading. The restart alone must not bring the device back.
    expect(await listedDevices(next)).toEqual([]);
    await adding.click();
    await expect.poll(() => listedDevices(next)).toEqual(["Online"]);
  },
);
