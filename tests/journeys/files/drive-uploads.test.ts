/*
 * Sends files from the desktop to the drive and checks the page against the folder on disk when
 * names clash, the page closes, the user changes or the line breaks. The journeys steer the timing
 * by catching the upload requests in the browser: one is left without an answer, one is held back,
 * and one is cut off. Counting those requests tells which files were sent, because each carries a
 * single file.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { dropFiles, filesFolder, names, openFiles, row } from "../../helpers/page/drive-tab.ts";
import { chooseInAccountMenu, openSpace, sidebar } from "../../helpers/page/sidebar.ts";
import { signIn, storeAccount } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

async function uploadFiles(page: Page, ...fileNames: string[]) {
  // The wait starts before the click and is awaited only afterwards, so a chooser that opens at
  // once is not missed.
  const picking = page.waitForEvent("filechooser");
  await sidebar(page).getByRole("button", { name: "More" }).click();
  await page.getByRole("menuitem", { name: "Upload files" }).click();
  // Each file gets the same text, so a file on disk that still says "old" has not been
  // overwritten.
  const buffer = Buffer.from("new");
  const files = fileNames.map((name) => ({ name, mimeType: "text/plain", buffer }));
  await (await picking).setFiles(files);
}

journey(
  "files of the desktop arrive beside what is there, and others are named",
  async ({ page, expect }) => {
    const folder = await filesFolder(await signIn(page));
    writeFileSync(`${folder}/old.txt`, "old");
    await openFiles(page);
    await row(page, "old.txt").waitFor();
    await uploadFiles(page, "new.txt", "old.txt", "later.txt");
    await page.getByText("Uploaded 2/3 files. Failed: old.txt").waitFor();
    await expect.poll(() => names(page)).toEqual(["Files", "later.txt", "new.txt", "old.txt"]);
    expect(readdirSync(folder)).toHaveLength(3);
    expect(readFileSync(`${folder}/old.txt`, "utf8")).toBe("old");
  },
);

journey("a page whose files are still on their way asks before it closes", async ({ page }) => {
  await signIn(page);
  await openFiles(page);
  // This handler neither continues nor aborts the request, so the upload stays under way for as
  // long as the page is open.
  await page.route("**/drive/upload", () => {});
  await uploadFiles(page, "new.txt");
  await row(page, "new.txt").waitFor();
  const asking = page.waitForEvent("dialog");
  // With runBeforeUnload the page may ask first, and the call does not wait for it to close. The
  // question is caught by the listener set up the line before.
  await page.close({ runBeforeUnload: true });
  await (await asking).accept();
});

journey("files end with their user, and so does what tells of them", async ({ page, expect }) => {
  const { email } = await storeAccount(page, { spaces: ["Work"] });
  const folder = await filesFolder(await signIn(page));
  writeFileSync(`${folder}/old.txt`, "old");
  await openFiles(page);
  await row(page, "old.txt").waitFor();
  await uploadFiles(page, "old.txt");
  await page.getByText('"old.txt" already exists').waitFor();

  let requests = 0;
  // The promise below runs its function at once, so letGo is the real resolver before the route
  // can use it.
  let letGo = () => {};
  const held = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  await page.route("**/drive/upload", async (route) => {
    // Only the first photo is held. The requests of the next user pass while it waits.
    if (++requests === 1) await held;
    await route.continue();
  });
  const photos = Array.from({ length: 40 }, (_, index) => `${index}.jpg`);
  await uploadFiles(page, ...photos);
  await expect.poll(() => requests).toBe(1);
  await chooseInAccountMenu(page, "Switch account", "Manage accounts");
  // The listener has to be there before the click that raises the question, since a dialog without
  // a listener is dismissed.
  page.once("dialog", (question) => question.accept());
  await page.getByRole("region", { name: email }).getByText("Work").click();
  await openSpace(page, "Work").waitFor();
  await openFiles(page);
  await uploadFiles(page, "mine.txt");
  await expect.poll(() => names(page)).toEqual(["Files", "mine.txt"]);
  letGo();
  // The held photo still arrives in the first user's folder, but none of the 39 behind it does.
  await expect.poll(() => readdirSync(folder)).toEqual(["0.jpg", "old.txt"]);
  await uploadFiles(page, "more.txt");
  await expect.poll(() => names(page)).toEqual(["Files", "mine.txt", "more.txt"]);
  // The three are 0.jpg, mine.txt and more.txt, so the queue of the first user did not go on after
  // the switch.
  expect(requests).toBe(3);
  expect(await page.getByText(/old\.txt|\.jpg/).count()).toBe(0);
});

journey(
  "a folder that is renamed in another window while the line is down gets the rest of its files",
  async ({ page, otherPage, expect, onTestFinished }) => {
    const account = await signIn(page);
    const folder = await filesFolder(account);
    await signIn(otherPage, { email: account.email });
    await Promise.all([page, otherPage].map(openFiles));
    const desktop = mkdtempSync(join(tmpdir(), "desktop-"));
    onTestFinished(() => rmSync(desktop, { recursive: true }));
    mkdirSync(`${desktop}/photos`);
    // The names run from 10.jpg to 39.jpg. With two digits in each, their order as text is their
    // order as numbers, which the comparison with the folder needs.
    const photos = Array.from({ length: 30 }, (_, index) => `${index + 10}.jpg`);
    for (const photo of photos) writeFileSync(`${desktop}/photos/${photo}`, photo);

    let requests = 0;
    await page.route("**/drive/upload", async (route) => {
      // Of 30 photos, the first 28 pass and the 29th request stops here. Requests after it, those
      // of the retry included, have higher numbers and pass again.
      if (++requests !== photos.length - 1) return route.continue();
      // Only the context of this page goes offline, so the other one can still rename the folder.
      // The request is aborted after the new name is on disk, which keeps the order of events
      // fixed.
      await page.context().setOffline(true);
      await row(otherPage, "photos").click({ button: "right" });
      await otherPage.getByRole("menuitem", { name: "Rename" }).click();
      // The line break at the end is typed as Enter and confirms the name.
      await otherPage.keyboard.type("summer\n");
      await expect.poll(() => readdirSync(folder)).toEqual(["summer"]);
      await route.abort();
    });
    await dropFiles(page, row(page, "Files"), `${desktop}/photos`);
    await page.getByRole("button", { name: "Copy folder" }).click();
    await page.getByText("Uploaded 28/30 files.").waitFor();
    await page.context().setOffline(false);
    await page.getByRole("button", { name: "Retry" }).click();
    await expect.poll(() => readdirSync(`${folder}/summer`)).toEqual(photos);
    await expect.poll(() => names(page)).toEqual(["Files", "summer"]);
    // The retry must not make a second folder under the old name "photos".
    expect(readdirSync(folder)).toEqual(["summer"]);
  },
);
