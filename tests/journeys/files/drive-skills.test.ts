/*
 * Makes a skill in the drive and works on the list of files that its page shows, comparing the
 * page with the folder on disk after the moves. Some entries are made through the page and others
 * are written straight to disk, so the list has to follow both. The steps build on each other: the
 * folder made first takes files in, is renamed while open, and must still show what it holds.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { filesFolder, openDrive, row, tree } from "../../helpers/page/drive-tab.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

journey(
  "the page of a new skill lists and changes the files beside it",
  async ({ page, expect }) => {
    // The skill is never given a name here, so its folder has the one that the menu entry gives
    // it.
    const folder = `${await filesFolder(await signIn(page))}/skills/New Skill`;
    const files = page.getByRole("tree", { name: "Files of the skill" });
    const file = (name: string) => files.getByRole("treeitem", { name });
    const field = page.getByRole("textbox", { name: "Name", exact: true });
    const menuItem = (name: string) => page.getByRole("menuitem", { name });

    await openDrive(page);
    await row(page, "Files").waitFor();
    await tree(page).click({ button: "right", position: { x: 100, y: 300 } });
    await menuItem("New skill").click();
    await page.getByText("No files").waitFor();

    const create = async (kind: string, name: string) => {
      await page.getByRole("button", { name: "New", exact: true }).click();
      await menuItem(kind).click();
      // What is typed here must not go to a second field in the drive.
      expect(await field.count()).toBe(1);
      await field.fill(name);
      await field.press("Enter");
      await file(name).waitFor();
    };
    await create("New file", "notes.txt");
    await create("New folder", "samples");
    // The page shows a row before the test knows of a folder on disk. Going on too early would let
    // the recursive mkdirSync below make the folder itself.
    await expect.poll(() => existsSync(`${folder}/samples`)).toBe(true);
    mkdirSync(`${folder}/samples/old`, { recursive: true });
    writeFileSync(`${folder}/samples/one.txt`, "one");

    await file("samples").click();
    // A drop on a file counts as a drop on the folder around it, so one.txt leaves samples and
    // lands beside notes.txt.
    await file("one.txt").dragTo(file("notes.txt"));
    await expect.poll(() => existsSync(`${folder}/one.txt`)).toBe(true);
    await file("notes.txt").dragTo(file("samples"));
    await expect.poll(() => existsSync(`${folder}/samples/notes.txt`)).toBe(true);

    await file("samples").click({ button: "right" });
    await menuItem("Rename").click();
    await field.fill("examples");
    await field.press("Enter");
    // It stays open.
    await file("old").waitFor();
    await file("one.txt").click();
    await page.getByText("one", { exact: true }).waitFor();
    // Moving and opening the file has left its text as it was.
    expect(readFileSync(`${folder}/one.txt`, "utf8")).toBe("one");
  },
);
