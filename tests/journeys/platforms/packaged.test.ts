/*
 * Runs the program as a packaged build and checks what it still shows when the service is gone.
 * Two journeys first run with the service, so that the device holds what is needed, then stop it
 * and look again. The last one pairs the packaged program with a browser page of the same account
 * and sends a message in each direction. Each journey packages before its first start and hands
 * the result to the test's cleanup.
 */
import { mkdirSync } from "node:fs";
import type { Page } from "playwright-core";
import { afterAll } from "vitest";
import { ask } from "#platform/service/test-requests.ts";
import { removeBuild } from "../../helpers/packaged-program.ts";
import { names, openDrive, openFiles, row } from "../../helpers/page/drive-tab.ts";
import { waitForSync } from "../../helpers/page/local-database.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import {
  emptyThread,
  messageBox,
  play,
  shownTexts,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

afterAll(removeBuild);

/**
 * Opens the panel by its shortcut once the message box is there. An image element can be visible
 * without a usable picture, which is why it is decoded as well.
 */
async function seeIcon(page: Page, integration: string) {
  await messageBox(page).waitFor();
  await page.keyboard.press("Control+Shift+X");
  const icon = page.getByRole("group", { name: integration }).first().locator("img");
  await icon.waitFor();
  // It rejects for a picture that can't be drawn.
  await icon.evaluate((image) => (image as HTMLImageElement).decode());
}

journey(
  "the packaged program shows the icons of integrations without the service too",
  async ({ ownDesktop: desktop, ownService, onTestFinished }) => {
    onTestFinished(await desktop.package());
    await desktop.storeAccount();
    await seeIcon(await desktop.start(), "Beacon");
    await desktop.quit();
    // The program has quit before the service stops, so the second start has to find the icon
    // without either.
    await ownService.stop();
    await seeIcon(await desktop.start(), "Beacon");
  },
);

journey(
  "a new window of the desktop program shows the drive without the service",
  async ({ ownDesktop: desktop, ownService, expect, onTestFinished }) => {
    onTestFinished(await desktop.package());
    await desktop.storeAccount();
    const { body } = await ask(ownService.url, "GET /dev/drive");
    mkdirSync(`${body[0].folder}/docs/deep`, { recursive: true });
    const shown = ["Files", "docs", "deep"];

    const page = await desktop.start();
    await openFiles(page);
    await row(page, "docs").click();
    await expect.poll(() => names(page)).toEqual(shown);
    // Until the open folders are stored.
    await page.waitForTimeout(1000);
    await ownService.stop();
    // The new window opens when the service is already down, so the open folders it shows can't
    // come from there.
    await page.keyboard.press("ControlOrMeta+n");
    const other = (await desktop.windows(2)).find((one) => one !== page) as Page;
    await openDrive(other);
    const notice = "Couldn't reach storage";
    // A name is read together with the notice in its row, as in "docsCouldn't reach storage". The
    // folder "deep" was never opened and carries none.
    const withNotice = [`Files${notice}`, `docs${notice}`, "deep"];
    await expect.poll(() => names(other)).toEqual(withNotice);
  },
);

journey(
  "the packaged program shows the conversation, and prints nothing",
  async ({ desktop, page, expect, onTestFinished }) => {
    onTestFinished(await desktop.package());
    // storeAccount gives the address it stored, and the browser signs in with the same one, so
    // both show one conversation.
    await signIn(page, { email: await desktop.storeAccount() });
    await emptyThread(page).waitFor();
    await play(page, { text: "For the browser" });
    await waitForSavedReply(page);

    const packaged = await desktop.start();
    await waitForSync(packaged);
    expect(packaged.url()).toBe("https://tovane.shell.invalid/index.html");
    await expect.poll(() => shownTexts(packaged)).toContain("For the browser");
    await play(packaged, { text: "For the desktop" });
    await expect.poll(() => shownTexts(page)).toContain("For the desktop");
    await desktop.quit();
    // Checked after quitting, so output printed on the way out counts too.
    expect([desktop.output, desktop.process?.exitCode]).toEqual(["", 0]);
  },
);
