/*
 * Drags rows of the drive with the mouse, within a storage, between storages, to a message and to
 * the trash, and drops files from outside. openFiles prepares folders on the disk and returns
 * where they lie, so that the journeys can compare two things: the rows that the tree shows, from
 * top to bottom, and what the disk holds. drag leaves the mouse button down, and the journey
 * decides how the drag ends. Where a second storage is needed, addStorage makes one and waits
 * until the service knows its folder.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { vi } from "vitest";
import { ask } from "#platform/service/test-requests.ts";
import { dropFiles, filesFolder, names, openDrive, tree } from "../../helpers/page/drive-tab.ts";
import { sidebar } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { messageBox, send, textIn, transcript } from "../../helpers/page/thread-pane.ts";
import { patienceMs } from "../../helpers/patience.ts";
import { journey } from "../journey.ts";

/** By its text alone: a button joins its name below the pointer. */
const row = (page: Page, name: string) =>
  tree(page)
    .getByRole("treeitem")
    .filter({ hasText: new RegExp(`^${name}$`) })
    .first();

/** Opens the storage "Files" with these folders, and answers where it lies on the disk. */
async function openFiles(page: Page, ...folders: string[]): Promise<string> {
  const folder = await filesFolder(await signIn(page));
  // Parents are made along the way, so "target/b" gives both folders.
  for (const name of folders) mkdirSync(`${folder}/${name}`, { recursive: true });
  await openDrive(page);
  await row(page, "Files").click();
  // Of "a/a-inner" only "a" is waited for, as the inner folder stays hidden until its parent is
  // opened.
  await row(page, folders[0]?.split("/")[0] ?? "").waitFor();
  return folder;
}

/** Picks a row up, and rests on one thing after another. The browser reports each only at a second move. */
async function drag(page: Page, name: string, ...targets: Locator[]) {
  await row(page, name).hover();
  // The button is still down when this function returns. The caller drops with mouse.up, and can
  // press Escape before it to call the drag off.
  await page.mouse.down();
  for (const target of targets) {
    await target.hover();
    await target.hover();
  }
}

journey(
  "what is dragged together is mentioned in a message, and moves unless its name is taken",
  async ({ page, expect }) => {
    const folder = await openFiles(page, "a", "b", "c", "target/b");
    await row(page, "a").click();
    // With Shift the click selects the range, so "b" comes along without being clicked.
    await row(page, "c").click({ modifiers: ["Shift"] });
    await drag(page, "a", messageBox(page));
    await page.mouse.up();
    await expect.poll(() => textIn(messageBox(page))).toBe("a b c ");
    // The target has a "b" already. "a" and "c" move, and the dragged "b" stays where it was,
    // which is why the tree lists it twice.
    await drag(page, "a", row(page, "target"));
    await page.mouse.up();
    await page.getByText('"b" already exists in this location').waitFor();
    await expect.poll(() => names(page)).toEqual(["Files", "b", "target", "a", "b", "c"]);
    await expect.poll(() => readdirSync(`${folder}/target`)).toEqual(["a", "b", "c"]);
  },
);

journey("a drag opens the folders on its way, and closes the others", async ({ page, expect }) => {
  const folder = await openFiles(page, "a/a-inner", "b/b-inner", "moved");
  await drag(
    page,
    "moved",
    row(page, "a"),
    row(page, "a-inner"),
    row(page, "b"),
    row(page, "b-inner"),
  );
  await page.mouse.up();
  await expect.poll(() => readdirSync(`${folder}/b/b-inner`)).toEqual(["moved"]);
  // "a" has been opened on the way and closed again, so "a-inner" is missing here, while the
  // folders around the drop stay open.
  await expect.poll(() => names(page)).toEqual(["Files", "a", "b", "b-inner", "moved"]);

  // A drop outside the tree mentions the folder and moves nothing, and "a" has to close as well.
  await drag(page, "moved", row(page, "a"), row(page, "a-inner"), messageBox(page));
  await page.mouse.up();
  await expect.poll(() => textIn(messageBox(page))).toBe("moved ");
  await expect.poll(() => names(page)).toEqual(["Files", "a", "b", "b-inner", "moved"]);

  await drag(page, "moved", row(page, "a"), row(page, "a-inner"));
  // Escape comes before the button is released, so the release must neither move the folder nor
  // leave "a" open.
  await page.keyboard.press("Escape");
  await page.mouse.up();
  await expect.poll(() => names(page)).toEqual(["Files", "a", "b", "b-inner", "moved"]);
});

journey("a folder from the desktop arrives whole", async ({ page, expect, onTestFinished }) => {
  const folder = await openFiles(page, "target");
  const desktop = mkdtempSync(join(tmpdir(), "desktop-"));
  onTestFinished(() => rmSync(desktop, { recursive: true }));
  for (const name of ["deep", "empty"]) mkdirSync(`${desktop}/photos/${name}`, { recursive: true });
  for (let number = 0; number < 120; number++) writeFileSync(`${desktop}/photos/${number}.txt`, "");
  writeFileSync(`${desktop}/photos/deep/last.txt`, "last");
  await dropFiles(page, row(page, "target"), `${desktop}/photos`);
  await page.getByRole("button", { name: "Copy folder" }).click();
  // The count goes through all levels: "photos", its folders "deep" and "empty", 120 numbered
  // files and "last.txt" make 1 + 2 + 120 + 1 = 124.
  const count = () => readdirSync(`${folder}/target`, { recursive: true }).length;
  // Each is a request of its own.
  await expect.poll(count).toBe(124);
  expect(readFileSync(`${folder}/target/photos/deep/last.txt`, "utf8")).toBe("last");

  // Beside every target the browser would open the file, and a folder of items takes none.
  const file = `${desktop}/photos/deep/last.txt`;
  await dropFiles(page, sidebar(page).getByRole("heading", { name: "Drive" }), file);
  await page.getByText("Files can't be put here").waitFor();
  await page.evaluate(() => window.__TOVANE_RUNTIME__?.drive.tree?.itemChanges.createFolder(""));
  // The folder is made in the drive and has no place on the disk for files, so the page offers the
  // storage instead.
  await dropFiles(page, row(page, "New Folder"), file);
  await page.getByRole("button", { name: 'Put into "Files"' }).click();
  await expect.poll(() => existsSync(`${folder}/last.txt`)).toBe(true);
});

journey(
  "folders of the drive are dragged into each other and out again",
  async ({ page, expect }) => {
    await openFiles(page, "file");
    // openFiles has opened the storage, and this second click closes it. "file" is therefore not
    // among the names below.
    await row(page, "Files").click();
    for (const name of ["Inner", "Outer"]) {
      await page.evaluate(async (name) => {
        const { tree } = window.__TOVANE_RUNTIME__?.drive ?? {};
        const folder = await tree?.itemChanges.createFolder("");
        await tree?.itemChanges.rename(String(folder?.id), name);
      }, name);
      await row(page, name).waitFor();
    }
    await drag(page, "Inner", row(page, "Outer"));
    await page.mouse.up();
    // Side by side, "Inner" would come before "Outer". The turned order tells that it now lies
    // inside.
    await expect.poll(() => names(page)).toEqual(["Files", "Outer", "Inner"]);
    const { height = 0 } = (await tree(page).boundingBox()) ?? {};
    await row(page, "Inner").hover();
    await page.mouse.down();
    // Both points are near the lower edge of the tree, below the rows, where a drop belongs to no
    // folder. There are two because the drag is reported at the second move.
    for (const y of [height - 10, height - 20]) await tree(page).hover({ position: { x: 50, y } });
    await page.mouse.up();
    await expect.poll(() => names(page)).toEqual(["Files", "Inner", "Outer"]);
  },
);

journey("rows are dropped on the trash, and dragged out of it", async ({ page, expect }) => {
  const folder = await openFiles(page, "a", "b");
  await drag(page, "a", row(page, "b"), page.getByText("Move to Trash"));
  await page.mouse.up();
  await expect.poll(() => readdirSync(folder)).toEqual(["b"]);
  await sidebar(page).getByRole("button", { name: "More" }).click();
  await page.getByRole("menuitem", { name: "Open trash" }).click();
  const trash = page.getByRole("tree", { name: "Trash" });
  // The locator has no name, and Playwright would refuse it if there were more than one row in the
  // trash.
  await trash.getByRole("treeitem").hover();
  await page.mouse.down();
  // The same two moves for each target as in drag, which finds its rows in the tree of the drive
  // and so cannot pick up one from the trash.
  for (const target of [trash, page.getByText("Restore", { exact: true })]) {
    await target.hover();
    await target.hover();
  }
  await page.mouse.up();
  await expect.poll(() => readdirSync(folder)).toEqual(["a", "b"]);
  await page.getByText("Trash is empty").waitFor();
});

/** Adds a storage of this name, and answers where it lies on the disk once the service knows it. */
async function addStorage(page: Page, name: string): Promise<string> {
  const id = await page.evaluate(async (name) => {
    const { db, space } = window.__TOVANE_RUNTIME__ ?? {};
    const id = crypto.randomUUID();
    // The row is written into the page's own database. The id is made here because the service
    // lists the storage under it as containerId.
    await db?.execute(
      `INSERT INTO drive_items (id, space_id, name, path, parent_path, type)
       VALUES (?, ?, ?, ?, '', 'storage')`,
      [id, space?.currentSpaceId ?? null, name, name],
    );
    return id;
  }, name);
  const find = async () => {
    const { body } = await ask(new URL(page.url()).origin, "GET /dev/drive");
    return body.find((one: { containerId: string }) => one.containerId === id)?.folder;
  };
  // find gives undefined as long as the service does not list the storage. The waiting ends with
  // the first folder it answers, or fails when the time is up.
  return vi.waitUntil(find, { timeout: patienceMs });
}

journey(
  "a message goes out while many files are copied to another storage",
  async ({ page, expect }) => {
    const folder = await openFiles(page, "one");
    // Browsers commonly open six connections to a host over HTTP/1.1. Six copies that wait for
    // their answers can take them all, and a message would then be stuck behind them.
    const films = Array.from({ length: 6 }, (_, index) => `film-${index}.mp4`);
    for (const film of films) writeFileSync(`${folder}/${film}`, film);
    const archive = await addStorage(page, "Archive");
    await row(page, "Archive").waitFor();
    const { origin } = new URL(page.url());
    const spaceId = await page.evaluate(() => window.__TOVANE_RUNTIME__?.space.currentSpaceId);
    const copies = { method: "POST", path: `/spaces/${spaceId}/drive/ops/copy` };
    // The delay is 1,000 seconds, far longer than the journey, so no copy is answered while the
    // message is sent.
    await ask(origin, "POST /dev/faults", { ...copies, delayMs: 1e6 });
    for (const film of films) {
      await drag(page, film, row(page, "Archive"));
      await page.mouse.up();
      await page.getByText(`Move or copy "${film}"?`).waitFor();
      await page.getByRole("button", { name: "Copy" }).click();
      // It shows in both storages, and moves the rows below it.
      await tree(page).getByRole("treeitem", { name: film }).nth(1).waitFor();
    }
    await send(page, "Are you there?");
    await transcript(page).getByText("I got your message").waitFor();
    // From here on the copies have to go through, and the six files must all arrive.
    await ask(origin, "POST /dev/faults", { ...copies, times: 0 });
    await expect.poll(() => readdirSync(archive)).toEqual(films);
  },
);

journey("between storages a drop asks whether to move or to copy", async ({ page, expect }) => {
  const folder = await openFiles(page, "one", "two");
  // The service has to know it before its files are asked for, and the open folders are to be stored.
  const archive = await addStorage(page, "Archive");
  await page.waitForTimeout(1000);
  await page.reload();
  await openDrive(page);
  await row(page, "Archive").waitFor();
  await row(page, "one").waitFor();
  // Enter alone moves, as "two" is then gone from "Files". Tab leads to the other button first,
  // which copies, so "one" shows in both storages.
  for (const [name, keys, ...shown] of [
    ["one", ["Tab", "Enter"], "Archive", "one", "Files", "one", "two"],
    ["two", ["Enter"], "Archive", "one", "two", "Files", "one"],
  ] as const) {
    await drag(page, name, row(page, "Archive"));
    await page.mouse.up();
    await page.getByText(`Move or copy "${name}"?`).waitFor();
    for (const key of keys) await page.keyboard.press(key);
    await expect.poll(() => names(page)).toEqual(shown);
  }
  expect(readdirSync(folder)).toEqual(["one"]);

  // What is not saved yet goes along.
  writeFileSync(`${folder}/plan.txt`, "first");
  await row(page, "plan.txt").click();
  const editor = page.locator(".cm-content");
  await editor.click();
  // The file on the disk still says "first" when it is dragged; the added word exists in the
  // editor alone.
  await page.keyboard.type(" more");
  await drag(page, "plan.txt", row(page, "Archive"));
  await page.mouse.up();
  await page.getByRole("button", { name: "Move" }).click();
  await expect.poll(() => readdirSync(folder)).toEqual(["one"]);
  // The editor is still open after the move. Saving has to write to the new place, and must not
  // bring the file back in the old one.
  await editor.click();
  await page.keyboard.press("ControlOrMeta+s");
  const saved = async () => readFileSync(`${archive}/plan.txt`, "utf8");
  await expect.poll(saved).toBe("first more");
});
