/*
 * Saves a file from its tab, once as a download of the browser and once by the desktop program,
 * which writes it to disk itself. Both tests start with openDamagedFilm, which puts the file
 * straight into the folder of the space and opens it through the page's runtime, so no upload is
 * involved.
 */
import { existsSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { journey } from "./journey.ts";
import { signIn } from "./sign-in.ts";
import { button, emptyThread, patiently } from "./thread-pane.ts";

/** Puts a film that nothing can play into the page's space, and opens it. Answers where it lies. */
async function openDamagedFilm(page: Page, serviceUrl: string): Promise<string> {
  // The space is read only when the empty thread is shown; before that the runtime may not have
  // one yet.
  await emptyThread(page).waitFor();
  const spaceId = await page.evaluate(() => window.__TOVANE_RUNTIME__?.space.currentSpaceId);
  const { body: drive } = await ask(serviceUrl, "GET /dev/drive");
  const { containerId, folder } = drive.find((one: { spaceId: string }) => one.spaceId === spaceId);
  const path = join(folder, "film.mp4");
  writeFileSync(path, "damaged");
  // The function runs in the browser and can't see the variables of the test, so both ids are
  // handed over as an argument.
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
  // Listening starts before the click, or a quick download would be missed.
  const saving = page.waitForEvent("download");
  await button(page, "Download").click();
  const download = await saving;
  expect(download.suggestedFilename()).toBe("film.mp4");
  expect(await text(await download.createReadStream())).toBe("damaged");

  // The file goes while its tab stays open, so the same button now meets a missing file.
  rmSync(film);
  await button(page, "Download").click();
  await page.getByText("Couldn't download film.mp4").waitFor();
  // The button must be back after the failure, ready for another try.
  await button(page, "Download").waitFor();
});

journey("the desktop program saves files itself", async ({ desktop, expect }) => {
  const downloads = join(desktop.folder, "downloads");
  // In a test this folder holds the settings of the machine.
  writeFileSync(join(desktop.folder, "user-dirs.dirs"), `XDG_DOWNLOAD_DIR="${downloads}"\n`);
  await desktop.storeAccount();
  const page = await desktop.start();
  await openDamagedFilm(page, desktop.serviceUrl);
  await button(page, "Download").click();
  // The file in the configured folder is the proof here, polled because it may be written some
  // time after the click.
  await expect.poll(() => existsSync(join(downloads, "film.mp4")), patiently).toBe(true);
  expect(desktop.openedOutside).toEqual([]);
});
