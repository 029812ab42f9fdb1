/*
 * Works the drive's tree as a user would and compares the rows with the disk, with a second
 * browser or with an earlier state of the same page. Files are often written straight to the
 * folder, so that the page has to notice them by itself. Lists of names begin with the root row
 * "Files" and hold the rows below it from top to bottom. Reads that do not wait, such as names and
 * heights, are polled where a change is still on its way.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import {
  filesFolder,
  names,
  openDrive,
  openFiles,
  row,
  tree,
} from "../../helpers/page/drive-tab.ts";
import { sidebar, switchSpace } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { messageBox, openMainThread, send, textIn } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

journey("the agent's files come and go in every browser", async ({ page, otherPage, expect }) => {
  await openMainThread(page, otherPage);
  await openFiles(page);
  await openFiles(otherPage);
  await send(page, "[mock:changes,3]");
  // Only one browser sent the message, but both have to show its files.
  for (const one of [page, otherPage]) {
    const shown = ["Files", "changed-2.txt", "new-1.txt"];
    await expect.poll(() => names(one)).toEqual(shown);
  }
  for (const name of ["new-1.txt", "changed-2.txt"]) {
    await row(otherPage, name).click();
    await tabNamed(otherPage, name).waitFor();
  }
});

journey(
  "a long folder comes in pages, and what is read stays in its place",
  async ({ page, expect }) => {
    const folder = await filesFolder(await signIn(page));
    // The padding gives names such as file-0007.txt, so that sorting by text keeps the files in
    // the order of their numbers.
    const file = (number: number) => `file-${String(number).padStart(4, "0")}.txt`;
    mkdirSync(`${folder}/long`);
    // With 2500 files the list comes in three parts: up to 999, up to 1999, and the last 500,
    // after which nothing is left to load.
    for (let number = 0; number < 2500; number++)
      writeFileSync(`${folder}/long/${file(number)}`, "");
    const height = () => tree(page).evaluate((list) => list.scrollHeight);
    // The distance from the top of the window, not from the top of the list: it stays equal only
    // if the row does not move on the screen.
    const top = async (name: string) => (await row(page, name).boundingBox())?.y;

    await openFiles(page);
    await row(page, "long").click();
    for (const last of [999, 1999]) {
      await row(page, file(0)).waitFor();
      await tree(page).press("End");
      const before = await top(file(last));
      const heightBefore = await height();
      await row(page, "Load more…").click();
      // The height shows that the new rows are in, so the position is not compared too early. Even
      // the shorter last part, 500 rows, has to add more than 10,000 pixels.
      await expect.poll(height).toBeGreaterThan(heightBefore + 10_000);
      expect(await top(file(last))).toBe(before);
      await tree(page).press("Home");
    }
    expect(await row(page, "Load more…").count()).toBe(0);

    await tree(page).press("End");
    await row(page, file(2499)).waitFor();
    const before = [await top(file(2499)), await height()] as const;
    // This name sorts beside file-0001, far above what is on the screen. The list grows up there,
    // and the rows in view must not be pushed down.
    writeFileSync(`${folder}/long/file-0001-and-a-half.txt`, "");
    await expect.poll(height).toBeGreaterThan(before[1]);
    expect(await top(file(2499))).toBe(before[0]);

    await tree(page).press("Home");
    await row(page, file(0)).click();
    await tree(page).press("End");
    await sidebar(page).getByRole("button", { name: "Chats" }).click();
    // The tree is gone from the page here, so the place it returns to has to be kept somewhere
    // else.
    await tree(page).waitFor({ state: "detached" });
    await openDrive(page);
    expect(await top(file(2499))).toBe(before[0]);
  },
);

journey(
  "folders open without the service, and catch up with it",
  async ({ page, expect, ownService }) => {
    // This journey stops the service, so it signs in to one of its own.
    const { url } = ownService;
    const folder = await filesFolder(await signIn(page, { url }));
    mkdirSync(`${folder}/known`);
    writeFileSync(`${folder}/known/old.txt`, "");
    await openFiles(page);
    await row(page, "known").click();
    await row(page, "old.txt").waitFor();
    mkdirSync(`${folder}/unknown/below`, { recursive: true });
    // The row is seen but not opened, so the page knows of the folder and not of what lies in it.
    await row(page, "unknown").waitFor();

    await ownService.stop();
    await row(page, "unknown").click();
    await row(page, "unknown Couldn't reach storage").waitFor();
    // "known" is also a part of "unknown", so the first match is taken. The two presses close and
    // reopen the folder while the service is down, and its rows must come from what was read
    // before.
    await row(page, "known").first().click();
    await row(page, "old.txt").waitFor({ state: "detached" });
    await row(page, "known").first().click();
    await row(page, "old.txt").waitFor();

    rmSync(`${folder}/known/old.txt`);
    writeFileSync(`${folder}/known/new.txt`, "");
    await ownService.restart();
    // old.txt has given way to new.txt, and "below" appears without another press, because the
    // folder that failed to load has stayed open.
    const shown = ["Files", "known", "new.txt", "unknown", "below"];
    await expect.poll(() => names(page)).toEqual(shown);
  },
);

journey(
  "files are made, renamed and deleted by keys alone, and one undo brings them back",
  async ({ page, otherPage, expect }) => {
    await openMainThread(page, otherPage);
    await openFiles(otherPage);
    await openDrive(page);
    const shows = async (...shown: string[]) => {
      for (const one of [page, otherPage]) {
        await expect.poll(() => names(one)).toEqual(["Files", ...shown]);
      }
    };
    const press = async (...keys: string[]) => {
      for (const key of keys) await page.keyboard.press(key);
    };
    // Enter is pressed on the entry instead of clicking it, to keep the pointer out of this
    // journey.
    const choose = (name: string) => page.getByRole("menuitem", { name }).press("Enter");
    const field = page.getByRole("textbox", { name: "Name" });
    const create = async (kind: string, name: string) => {
      await tree(page).focus();
      // Home goes to the root row, so the menu is that of "Files" and each new entry lands
      // directly in it.
      await press("Home", "ContextMenu");
      await choose(kind);
      await field.fill(name);
      await field.press("Enter");
      await field.waitFor({ state: "detached" });
    };
    await create("New folder", "notes");
    for (const name of ["a.txt", "b.txt", "c.txt"]) await create("New file", name);
    await shows("notes", "a.txt", "b.txt", "c.txt");

    // The file made last still has the focus, so Enter renames c.txt. Home then puts the caret in
    // front, and typing "new-" gives new-c.txt.
    await press("Enter");
    await field.press("Home");
    await field.pressSequentially("new-");
    await field.press("Enter");
    await shows("notes", "a.txt", "b.txt", "new-c.txt");

    // From the root, one step down reaches notes, and three more with Shift add a.txt, b.txt and
    // new-c.txt. The root stays out of the selection.
    await press("Home", "ArrowDown", "Shift+ArrowDown", "Shift+ArrowDown", "Shift+ArrowDown");
    await press("Delete");
    await shows();
    await page.getByRole("button", { name: "Undo" }).click();
    await shows("notes", "a.txt", "b.txt", "new-c.txt");
  },
);

journey(
  "a name that is scrolled away keeps its text, and leaves the keys alone",
  async ({ page, expect }) => {
    const folder = await filesFolder(await signIn(page));
    // The 200 rows make the list long enough for a row to be taken out of the page when it is
    // scrolled away.
    for (let number = 100; number < 300; number++) writeFileSync(`${folder}/${number}.txt`, "");
    await openFiles(page);
    await row(page, "100.txt").click();
    await tree(page).press("Enter");
    const field = page.getByRole("textbox", { name: "Name", exact: true });
    const scrollTo = (top: number) => tree(page).evaluate((list, y) => list.scrollTo(0, y), top);
    await field.fill("Half");
    await scrollTo(4000);
    await field.waitFor({ state: "detached" });
    await scrollTo(0);
    // Keys go to whatever has the focus, so typing waits until the field has it back. The text
    // then joins "Half" at its end.
    await page.locator("input:focus").waitFor();
    await page.keyboard.type(" a name");
    expect(await field.inputValue()).toBe("Half a name");

    await scrollTo(4000);
    await field.waitFor({ state: "detached" });
    // Now the focus moves elsewhere while the field is away. When the field comes back it must
    // keep its text without taking the keys from the message box.
    await messageBox(page).click();
    await scrollTo(0);
    await field.waitFor();
    await page.keyboard.type("Hello");
    await expect.poll(() => textIn(messageBox(page))).toBe("Hello");
    expect(await field.inputValue()).toBe("Half a name");
  },
);

journey("a file whose tab has unsaved text can be renamed", async ({ page, expect }) => {
  const folder = await filesFolder(await signIn(page));
  writeFileSync(`${folder}/plan.txt`, "one");
  writeFileSync(`${folder}/other.txt`, "two");
  await openFiles(page);
  await row(page, "plan.txt").click();
  const editor = page.locator(".cm-content");
  await editor.click();
  await page.keyboard.type(" more");
  await row(page, "plan.txt").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Rename" }).click();
  await page.getByRole("textbox", { name: "Name" }).fill("idea.txt");
  // A press on another row takes the name too.
  await row(page, "other.txt").click();
  await page.getByRole("tab", { name: "idea.txt" }).click();
  await editor.getByText("one more").click();
  await page.keyboard.press("ControlOrMeta+s");
  // The texts come in the order of the names, idea.txt before other.txt. If saving had written to
  // plan.txt again, there would be a third text.
  const texts = () => readdirSync(folder).map((name) => readFileSync(`${folder}/${name}`, "utf8"));
  await expect.poll(texts).toEqual(["one more", "two"]);
});

journey("each space keeps its own open folders", async ({ page, expect }) => {
  const account = await signIn(page, { spaces: ["Alpha", "Beta"] });
  for (const [index, { id }] of account.spaces.entries()) {
    const folder = await filesFolder({ ...account, spaceId: id });
    mkdirSync(`${folder}/folder-${index}/inner-${index}`, { recursive: true });
  }
  // For index 0 this gives Files, folder-0 and inner-0: the rows seen when the root and its folder
  // are open.
  const [first, second] = [0, 1].map((index) => ["Files", `folder-${index}`, `inner-${index}`]);
  await openFiles(page);
  await row(page, "folder-0").click();
  await expect.poll(() => names(page)).toEqual(first);
  await switchSpace(page, "Beta");
  await expect.poll(() => names(page)).toEqual(["Files"]);
  // The root is still closed in the second space, though it is open in the first, so it has to be
  // opened here.
  await row(page, "Files").click();
  await row(page, "folder-1").click();
  await expect.poll(() => names(page)).toEqual(second);
  await switchSpace(page, "Alpha");
  await expect.poll(() => names(page)).toEqual(first);
  await page.reload();
  // No row is pressed after the reload, so the open folders can only come from what was kept.
  await openDrive(page);
  await expect.poll(() => names(page)).toEqual(first);
});
