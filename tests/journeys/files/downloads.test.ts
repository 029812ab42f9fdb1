/*
 * Checks that a file can be downloaded from its tab in a browser and in the desktop program, and
 * that it arrives unchanged. Two journeys open a film that cannot be played, written straight into
 * the space's folder. The last one goes through samples that are shown in different ways or not at
 * all, and compares the saved bytes with those on the disk.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { button, emptyThread, send } from "../../helpers/page/thread-pane.ts";
import { journey, threadJourney } from "../journey.ts";

/** Puts a film that nothing can play into the page's space, and opens it. Answers where it lies. */
async function openDamagedFilm(page: Page, serviceUrl: string): Promise<string> {
  // The space is read from the running page next, and would be undefined if the page were not that
  // far.
  await emptyThread(page).waitFor();
  const spaceId = await page.evaluate(() => window.__TOVANE_RUNTIME__?.space.currentSpaceId);
  const { body: drive } = await ask(serviceUrl, "GET /dev/drive");
  const { containerId, folder } = drive.find((one: { spaceId: string }) => one.spaceId === spaceId);
  const path = join(folder, "film.mp4");
  writeFileSync(path, "damaged");
  // The film is opened through the page's own navigation, so no step depends on its row showing in
  // the drive.
  await page.evaluate(
    ([spaceId, containerId]) => {
      window.__TOVANE_RUNTIME__?.panes.navigation.openResource({
        config: { type: "file", spaceId, containerId, filePath: "film.mp4", text: "" },
      });
    },
    [spaceId ?? "", containerId] as const,
  );
  await page.getByText("This format can't be previewed here").waitFor();
  return path;
}

journey("a file is saved from its tab, or a toast says why not", async ({ page, expect }) => {
  const { url } = await signIn(page);
  const film = await openDamagedFilm(page, url);
  // The waiting begins before the click, since a download that starts at once would otherwise be
  // missed. It is awaited after the click, as it could not end before.
  const saving = page.waitForEvent("download");
  await button(page, "Download").click();
  const download = await saving;
  expect(download.suggestedFilename()).toBe("film.mp4");
  expect(await text(await download.createReadStream())).toBe("damaged");

  // The tab shows only a moment later that the file is gone.
  await page.route("**/film.mp4?*download=1", (route) => {
    // The file goes in the moment its request is on the way, so the button is still there to be
    // clicked and the request itself fails.
    rmSync(film);
    return route.continue();
  });
  await button(page, "Download").click();
  await page.getByText("Couldn't download film.mp4").waitFor();
  await page.getByText("File not found").waitFor();
});

journey("the desktop program saves files itself", async ({ desktop, expect }) => {
  await desktop.storeAccount();
  const page = await desktop.start();
  await openDamagedFilm(page, desktop.serviceUrl);
  await button(page, "Download").click();
  // Here the file has to appear in the folder of downloads without the page being asked for it.
  await expect.poll(() => existsSync(join(desktop.downloads, "film.mp4"))).toBe(true);
  await (await panelsOf(page)).getByText("Saved film.mp4").waitFor();
  // Handing the address to a program outside would also look like a download, but is not what is
  // wanted.
  expect(desktop.openedOutside).toEqual([]);
});

threadJourney(
  "a file that can't be shown or edited can be downloaded as it is",
  async ({ page, expect, onTestFinished }) => {
    const downloads = mkdtempSync(join(tmpdir(), "downloads-"));
    // This runs after a failure as well, so the folder does not stay behind.
    onTestFinished(() => rmSync(downloads, { recursive: true }));
    await send(page, "[mock:files,35]");
    await page.getByRole("link", { name: "large.log" }).waitFor();
    const origin = new URL(page.url()).origin;
    const spaceId = await page.evaluate(() => window.__TOVANE_RUNTIME__?.space.currentSpaceId);
    const { body } = await ask(origin, "GET /dev/drive");
    const { folder } = body.find(
      (one: { spaceId: string; name: string }) => one.spaceId === spaceId && one.name === "Samples",
    );

    // Each name comes with a text that tells that its tab has finished loading. For "program" that
    // is the bare name, matched in full.
    const notices = [
      ["latin1.txt", "Grüße aus Köln"],
      ["program", /^program$/],
      ["broken.mp4", "This format can't be previewed here"],
      ["large.log", "File too large to display in editor"],
    ] as const;
    for (const [name, notice] of notices) {
      await page.getByRole("link", { name }).click();
      await page.getByRole("tab", { name, selected: true }).waitFor();
      // The name of a file can also stand in its link and its tab, so there may be several
      // matches, and the last is taken.
      await page.getByText(notice).last().waitFor();
      await button(page, "File actions").click();
      const started = page.waitForEvent("download");
      await page.getByRole("menuitem", { name: "Download" }).click();
      const download = await started;
      const place = join(downloads, download.suggestedFilename());
      await download.saveAs(place);
      // Bytes are compared, not text. A file that was decoded and encoded again would differ: "ü"
      // is one byte in Latin-1 and two in UTF-8.
      expect(readFileSync(place).equals(readFileSync(join(folder, name)))).toBe(true);
    }
  },
);
