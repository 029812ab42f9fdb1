/*
 * Follows files from a web page to the computer and to the drive of the space, with the service
 * stopped and restarted on the way. The app's own list of downloads is read through the page,
 * newest first, and the files themselves are checked on disk. It is one long journey in which each
 * step adds to the list, so entries are matched by position and the order of the steps matters.
 */
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { openAddresses } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

/** Opens an address of a sample site in a tab. */
async function visit(page: Page, serviceUrl: string, path: string) {
  const url = serviceUrl.replace("127.0.0.1", "one.localhost") + path;
  await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
}

/**
 * Tests the middle of the element: a box at 100, 10 of 40 by 20 is probed at 120, 20. A button
 * that is covered or cut off there fails, though it is in the document. Outside the window there
 * is no element at the point, and contains(null) is false.
 */
const isInSight = (element: Element) => {
  const { x, y, width, height } = element.getBoundingClientRect();
  return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
};

/**
 * Copies plain fields only, so that the entries can pass from the page to the test.
 */
const listed = (page: Page) =>
  page.evaluate(() =>
    window.__TOVANE_RUNTIME__?.browser.downloads?.downloads.map(
      ({ filename, state, savedToSpace, savedToComputer }) => ({
        filename,
        state,
        savedToSpace,
        savedToComputer,
      }),
    ),
  );

const sizesIn = (folder: string) =>
  Object.fromEntries(readdirSync(folder).map((name) => [name, statSync(join(folder, name)).size]));

journey(
  "what a web page saves goes where the user wants it, and outlasts a service that is away",
  async ({ ownService, ownDesktop: desktop, expect }) => {
    const chosen = join(desktop.folder, "timetable.txt");
    // The script prints the chosen path as the answer of the save dialog, so no person has to pick
    // a file. The mode makes it executable.
    writeFileSync(join(desktop.folder, "bin", "zenity"), `#!/bin/sh\necho '${chosen}'\n`, {
      mode: 0o755,
    });
    await desktop.storeAccount();
    let page = await desktop.start();
    await emptyThread(page).waitFor();
    const panels = await panelsOf(page);

    await visit(page, ownService.url, "/");
    const site = await desktop.view();
    await site.getByRole("link", { name: "The bus timetable" }).click();
    // The offer goes by itself after a few seconds.
    await panels.getByRole("button", { name: "Save to this computer" }).click();
    await expect.poll(() => existsSync(chosen)).toBe(true);
    expect(readFileSync(chosen, "utf8")).toBe("The bus to One leaves at nine.\n");
    await expect.poll(() => listed(page)).toMatchObject([{ savedToComputer: true }]);

    // Acts on the newest entry and tells success by a boolean. The same entry is tried twice, so a
    // failed attempt must leave it fit for another.
    const saveToSpace = () =>
      page.evaluate(() => {
        const { downloads } = Object(window.__TOVANE_RUNTIME__?.browser);
        const [{ id }] = downloads.downloads;
        return downloads.handleSaveToDrive(id, { containerId: null, parentPath: "" });
      });
    await ownService.stop();
    expect(await saveToSpace()).toBe(false);
    await panels.getByText("Could not save to space").waitFor();
    await ownService.restart();
    expect(await saveToSpace()).toBe(true);
    // The answer names the folder on disk that holds the drive, and it is used again below for the
    // file in the new folder.
    const { body } = await ask(ownService.url, "GET /dev/drive");
    expect(readFileSync(join(body[0].folder, "small.txt"), "utf8")).toMatch("The bus");

    const download = (path: string) =>
      site.evaluate((path) => {
        location.href = path;
      }, path);
    const press = (name: string) => panels.getByRole("button", { name, exact: true }).click();
    // The long duration keeps this download running while the indicator, the progress and Cancel
    // are tried.
    await download("/files/big.bin?mb=5&seconds=600");
    const indicator = page.getByRole("button", { name: "Downloads" });
    // The pane of a new window has no room for the whole toolbar.
    await expect.poll(() => indicator.evaluate(isInSight)).toBe(true);
    await indicator.click();
    // How much has arrived by now is not fixed, so the first amount may be in KB or MB.
    await panels.getByText(/ MB \/ 5\.0 MB| KB \/ 5\.0 MB/).waitFor();
    await press("Cancel");
    await panels.getByText("Cancelled").waitFor();
    await press("Clear");
    await panels.getByText("No downloads yet").waitFor();
    await download("/files/small.txt");
    await press("Save to space");
    await press("New folder");
    // The new folder has to be selected before saving, because the file is expected inside it.
    await panels.getByRole("treeitem", { name: "New Folder", selected: true }).waitFor();
    // The service goes away while the dialog is open. The failure must keep both the dialog and
    // the chosen folder, so that a second press of Save is enough.
    await ownService.stop();
    await press("Save");
    await panels.getByRole("dialog").getByText("Could not save to space").waitFor();
    await ownService.restart();
    await press("Save");
    await panels.getByRole("dialog").waitFor({ state: "detached" });
    expect(readFileSync(join(body[0].folder, "New Folder/small.txt"), "utf8")).toMatch("The bus");

    await visit(page, ownService.url, "/files/big.bin?mb=5&seconds=600");
    await expect.poll(() => listed(page)).toMatchObject([{ state: "in_progress" }, {}]);
    // An address that turns out to be a download must leave no tab of its own, so only the first
    // site stays open. The list is read once more to show that the download outlived its tab.
    await expect.poll(() => openAddresses(page)).toHaveLength(1);
    expect(await listed(page)).toMatchObject([{ state: "in_progress" }, {}]);
    // What the user leaves alone is there to be attached to a letter.
    await download("/files/big.bin?mb=1");
    await expect.poll(() => listed(page)).toMatchObject([{ state: "completed" }, {}, {}]);
    expect(sizesIn(desktop.downloads)).toMatchObject({ "big.bin": 2 ** 20 });
    // The app is killed in the middle of a download. After the new start the finished entries must
    // be as they were, and the running one must count as interrupted. The locators of the old
    // windows are not used from here on.
    await desktop.kill();
    page = await desktop.start();
    await expect
      .poll(() => listed(page))
      .toMatchObject([
        { filename: "big.bin", state: "completed", savedToComputer: true },
        { filename: "big.bin", state: "interrupted" },
        { filename: "small.txt", savedToSpace: true },
      ]);
    await visit(page, ownService.url, "/files/big.bin?mb=2");
    await expect.poll(() => listed(page)).toMatchObject([{ state: "completed" }, {}, {}, {}]);
    // The name big.bin is taken by the file of 1 MB, so the one of 2 MB gets a number and the
    // first is not overwritten.
    expect(sizesIn(desktop.downloads)).toMatchObject({ "big (1).bin": 2 ** 21 });
  },
);
