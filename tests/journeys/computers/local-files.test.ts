/*
 * Connects a folder on disk to the drive and checks that its files are played, shown, downloaded,
 * moved and lost as the disk has them. connectFolder prepares the files, the account and the
 * program, and leaves the page inside the folder, where the journeys go on. The disk and the
 * window are then played against each other: a file is changed or moved on one side, and the other
 * side has to follow. jumpInFilm and readReport work on any signed-in page with the folder open,
 * so they serve the desktop program and a browser elsewhere alike.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { picturePng } from "#platform/service/samples/media.ts";
import type { DesktopProgram } from "../../helpers/desktop-program.ts";
import { writeLargeFilm } from "../../helpers/large-film.ts";
import { openDrive, row } from "../../helpers/page/drive-tab.ts";
import { waitForSync } from "../../helpers/page/local-database.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { button } from "../../helpers/page/thread-pane.ts";
import { openAddresses } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

/**
 * Full of characters that an address has to escape. Left bare, "#" would cut the name off as a
 * fragment, and "%)" is no valid escape.
 */
const filmName = "Öl & Wasser #1 (50%).webm";

/**
 * Names its neighbours in different ways: by relative path, and from the root with an escaped
 * space. The script stands last, so that the empty paragraph is there when it runs. The "?old"
 * goes when the form is sent, since a GET form puts its own query in that place, and the field
 * called "action" hides the form's property of that name.
 */
const html = `<!doctype html><link rel="stylesheet" href="styles/own.css">
<h1>Report</h1><img src="/pictures/a%20b.png" alt="Picture"><p></p>
<form action="https://search.example/?old"><input name="action" value="Öl &amp; Wasser"></form><script src="own.js"></script>`;

/** Makes a folder of this device, and has the user connect it. Answers their address. */
async function connectFolder(desktop: DesktopProgram, folder: string): Promise<[Page, string]> {
  // With recursive, this makes the folder itself too, so it has to come before the files are
  // written.
  for (const name of ["styles", "pictures"]) mkdirSync(join(folder, name), { recursive: true });
  // The 200 is the length in seconds, so jumps have to stay below it.
  writeLargeFilm(join(folder, filmName), 200, 256 * 1024);
  writeFileSync(join(folder, "report.html"), html);
  writeFileSync(join(folder, "styles/own.css"), "h1 { color: rgb(1, 2, 3) }");
  writeFileSync(join(folder, "pictures/a b.png"), picturePng());
  writeFileSync(join(folder, "own.js"), "document.querySelector('p').textContent = 'Written'");
  // Takes the place of the system's folder dialog. Zenity prints the chosen path, and this script
  // prints the folder at once. The mode makes it executable, and the quotes keep a path with
  // spaces in one piece.
  const dialog = join(desktop.folder, "bin", "zenity");
  writeFileSync(dialog, `#!/bin/sh\necho "${folder}"\n`, { mode: 0o755 });

  const email = await desktop.storeAccount();
  const page = await desktop.start();
  await waitForSync(page);
  await openDrive(page);
  await button(page, "More").click();
  const panels = await panelsOf(page);
  await panels.getByRole("menuitem", { name: "Connect local folder" }).click();
  // The callers get a page that already lists what is in the folder. The row has the folder's own
  // name, so a folder given to this function must be called "Media".
  await row(page, "Media").click();
  return [page, email];
}

/** Opens the film, and answers where it stands after a jump to this second. */
async function jumpInFilm(page: Page, second: number): Promise<() => Promise<number | false>> {
  const film = page.locator("video");
  // isVisible answers at once without waiting, so a film that is already open stays as it is, and
  // otherwise its row is clicked.
  if (!(await film.isVisible())) await row(page, filmName).click();
  await film.evaluate((video: HTMLVideoElement, to) => {
    video.currentTime = to;
  }, second);
  // A jump takes time, so the caller gets a function to poll. It answers false while the player
  // still seeks or has no picture for the place, and then the second: after a jump to 190 it goes
  // from false to 190.
  return () =>
    film.evaluate(({ currentTime, readyState, seeking }: HTMLVideoElement) => {
      return !seeking && readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && currentTime;
    });
}

/** Goes to the part of the window that has the film, and there to its player. */
async function startByKeys(page: Page) {
  // Matches the part of the window that has the keyboard, and only if the film is in it. The count
  // stays 0 until F6 has come that far.
  const part = page.locator("[data-region]:focus-within").filter({ has: page.locator("video") });
  const player = page.locator("video:focus");
  const pressUntil = async (key: string, place: Locator) => {
    // Looks before each press, so nothing is pressed once the place is reached. After 20 presses
    // it gives up without an error, and the waits for the player below are what fail then.
    for (let presses = 0; presses < 20 && (await place.count()) === 0; presses++) {
      await page.keyboard.press(key);
    }
  };
  await pressUntil("F6", part);
  await pressUntil("Tab", player);
  await page.keyboard.press("Space");
  // Compared with false, since a page without a film gives undefined. Without this wait the second
  // Space could come before the first has started the film.
  await page.waitForFunction(() => document.querySelector("video")?.paused === false);
  await page.keyboard.press("Space");
  await page.waitForFunction(() => document.querySelector("video")?.paused);
}

/** The player may have found already that there is no more of it. */
const jumpInLostFilm = (page: Page) =>
  page.evaluate(() => {
    const film = document.querySelector("video");
    // The callers have just moved the film to second 20 or 10, so a place near the end will hardly
    // be loaded yet and has to be fetched.
    if (film) film.currentTime = 190;
  });

const reportIn = (page: Page) => {
  // The report lies in a frame within a frame. These locators look anew at each use, so they also
  // find the report after it has been loaded again.
  const preview = page.locator("iframe[title='report.html']").contentFrame();
  return preview.locator("iframe").contentFrame();
};

/** What the report shows that lies in other files. */
async function readReport(page: Page) {
  await row(page, "report.html").click();
  const report = reportIn(page);
  // own.js writes this word, so seeing it proves that the script was found and has run.
  await report.getByText("Written").waitFor();
  const color = await report.locator("h1").evaluate((title) => getComputedStyle(title).color);
  const picture = report.getByRole("img");
  // An image that could not be loaded has a natural width of 0.
  return [color, await picture.evaluate((image: HTMLImageElement) => image.naturalWidth > 0)];
}

journey(
  "films and pages of a connected folder come from the disk, also without the service",
  async ({ ownService, ownDesktop: desktop, expect }) => {
    const folder = join(desktop.folder, "Media");
    const [page] = await connectFolder(desktop, folder);
    // An unpackaged program gets the code for files from the service.
    await row(page, "own.js").click();
    await page.locator(".cm-line").first().waitFor();
    await ownService.stop();

    // Near the end, back to the start and into the middle, so the film is read forwards and
    // backwards, with the service already stopped.
    for (const second of [190, 10, 100]) {
      await expect.poll(await jumpInFilm(page, second)).toBe(second);
    }
    await button(page, "File actions").click();
    await desktop.chooseFromMenu("Download");
    const saved = join(desktop.downloads, filmName);
    await expect.poll(() => existsSync(saved)).toBe(true);
    // The whole file is compared, as a download cut short would have the right name too.
    expect(readFileSync(saved).equals(readFileSync(join(folder, filmName)))).toBe(true);

    expect(await readReport(page)).toEqual(["rgb(1, 2, 3)", true]);
    await reportIn(page).getByRole("textbox").press("Enter");
    // The form's encoding turns "Ö" into %C3%96, the space into "+" and "&" into %26. Nothing is
    // left of "?old".
    const search = "https://search.example/?action=%C3%96l+%26+Wasser";
    await expect.poll(() => openAddresses(page)).toEqual([search]);
    await tabNamed(page, "report.html").click();
    // Nothing reloads the page here: the change on the disk alone has to bring the new text.
    writeFileSync(join(folder, "report.html"), "<h1>Another report</h1>");
    await reportIn(page).getByText("Another report").waitFor();

    await jumpInFilm(page, 20);
    writeLargeFilm(join(folder, filmName), 250, 256 * 1024);
    const film = page.locator("video");
    // The file is replaced under the same name while the film is open. A length of 250 instead of
    // 200 shows that the player has taken up the new one.
    await expect.poll(() => film.evaluate((video: HTMLVideoElement) => video.duration)).toBe(250);
    await jumpInFilm(page, 20);
    // The path is gone from the disk while the film is still open, and the next jump asks for a
    // part of it.
    renameSync(folder, `${folder} 2`);
    await jumpInLostFilm(page);
    await page.getByText("File not found").waitFor();
  },
);

journey(
  "others see the files of a folder from afar, for as long as its device is online",
  async ({ desktop, otherPage: browser, expect }) => {
    // The browser signs in with the same account, since the folder belongs to that account's
    // drive.
    const [, email] = await connectFolder(desktop, join(desktop.folder, "Media"));
    await signIn(browser, { email });
    await openDrive(browser);
    await row(browser, "Media").click();
    await expect.poll(await jumpInFilm(browser, 150)).toBe(150);
    await startByKeys(browser);
    expect(await readReport(browser)).toEqual(["rgb(1, 2, 3)", true]);

    await jumpInFilm(browser, 10);
    await desktop.quit();
    // The film was open before the device left, so this tests the loss in the middle of playing,
    // not at opening.
    await jumpInLostFilm(browser);
    await browser.getByText("Computer is offline").waitFor();
  },
);

journey(
  "folders of this device go into the trash, into the drive and back",
  async ({ desktop, expect }) => {
    const folder = join(desktop.folder, "Media");
    const [page] = await connectFolder(desktop, folder);
    const panels = await panelsOf(page);
    // Sorted, because the order in which a folder is read is not promised.
    const namesThere = () => readdirSync(folder).toSorted();
    await row(page, "styles").waitFor();
    const all = namesThere();
    const without = all.filter((name) => name !== "styles");

    await row(page, "styles").click({ button: "right" });
    await desktop.chooseFromMenu("Move to Trash");
    await panels.getByText('Moved "styles" to trash').waitFor();
    // Read once without polling, as the message above comes when the move is done.
    expect(namesThere()).toEqual(without);
    await panels.getByRole("button", { name: "Undo" }).click();
    await expect.poll(namesThere).toEqual(all);

    // Drags "styles" onto a row and confirms. The second argument is what the disk folder has to
    // hold afterwards: without "styles" on the way to "Files", and the full list on the way back.
    const move = async (target: string, left: string[]) => {
      await row(page, "styles").hover();
      await page.mouse.down();
      await row(page, target).hover();
      // The second hover is needed because a browser may take the first movement only as entering
      // the target, and a drop needs a dragover there.
      await row(page, target).hover();
      await page.mouse.up();
      await panels.getByRole("button", { name: "Move" }).click();
      await expect.poll(namesThere).toEqual(left);
      // None would mean that the list has lost the folder, two that it stands in both places.
      await expect.poll(() => row(page, "styles").count()).toBe(1);
    };
    await move("Files", without);
    await move("Media", all);
    // The folder's content has to survive both moves, not just its name.
    expect(readFileSync(join(folder, "styles/own.css"), "utf8")).toContain("color");

    await row(page, "own.js").click({ button: "right" });
    await desktop.chooseFromMenu("Copy to Drive");
    // The original and its copy are both listed.
    await expect.poll(() => row(page, "own.js").count()).toBe(2);
  },
);
