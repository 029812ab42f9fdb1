/*
 * Works on the items of the drive through menus, keys and name fields, and checks the tree after
 * each change, in two journeys in a second browser too. Folders, files and a new skill are made,
 * renamed, deleted and restored. The journeys read the rows from top to bottom, "Files" first, so
 * the order tells what lies in what as far as folders are open. choose and typeName carry the
 * steps, and the names given in one step are what the next one looks for.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import {
  filesFolder,
  names,
  openDrive,
  openFiles,
  row,
  tree,
} from "../../helpers/page/drive-tab.ts";
import { sidebar } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { messageBox, openMainThread } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const choose = (page: Page, name: string) => page.getByRole("menuitem", { name }).click();

async function typeName(page: Page, name: string) {
  const field = page.getByRole("textbox", { name: "Name", exact: true });
  await field.fill(name);
  await field.press("Enter");
  // The field closes once the name is taken. The next step would otherwise type or click while it
  // is still open.
  await field.waitFor({ state: "detached" });
}

journey(
  "folders of the drive are made, renamed, deleted and brought back in every browser",
  async ({ page, otherPage, expect }) => {
    await openMainThread(page, otherPage);
    for (const one of [page, otherPage]) await openDrive(one);
    const shows = async (...shown: string[]) => {
      await expect.poll(() => names(page)).toEqual(["Files", ...shown]);
      // "Old" lies in "Plans", which nobody has opened in the other browser, so it is not to be
      // seen there.
      const atTop = shown.filter((name) => name !== "Old");
      await expect.poll(() => names(otherPage)).toEqual(["Files", ...atTop]);
    };
    await sidebar(page).getByRole("button", { name: "More" }).click();
    await choose(page, "New folder");
    await typeName(page, "Plans");
    await row(page, "Plans").click({ button: "right" });
    await choose(page, "New folder");
    await typeName(page, "Old");
    await shows("Plans", "Old");

    await row(page, "Plans").click({ button: "right" });
    await choose(page, "Rename");
    const field = page.getByRole("textbox", { name: "Name", exact: true });
    // The storage has this name already. The field has to stay open with the message, and Escape
    // then leaves the old name.
    await field.fill("Files");
    await field.press("Enter");
    await page.getByText("Name already exists").waitFor();
    await field.press("Escape");
    await shows("Plans", "Old");
    await row(page, "Plans").click({ button: "right" });
    await choose(page, "Rename");
    await field.fill("Ideas");
    await field.press("Enter");
    // The name is still on its way.
    await page.keyboard.type("Next");
    await shows("Ideas", "Old");
    // The letters are typed right after Enter, without a wait. They have to end up in the message,
    // not in the name or the tree.
    expect(await messageBox(page).innerText()).toBe("Next");

    await tree(page).press("Delete");
    // Without names, "Files" alone is expected: the folder goes together with "Old" inside it.
    await shows();
    await page.getByRole("button", { name: "Undo" }).click();
    await shows("Ideas", "Old");
    await row(page, "Ideas").click({ button: "right" });
    // If the first offer to undo were still there, two buttons would match, and Playwright refuses
    // to click when a locator finds more than one.
    await choose(page, "Delete");
    // What was undone is not offered again beside it.
    await page.getByRole("button", { name: "Undo" }).click();
  },
);

journey(
  "a deleted folder comes back beside one that has its name, or goes for good",
  async ({ page, expect, ownService }) => {
    // The service is stopped and started again further down, so the journey needs one of its own.
    const { url } = ownService;
    await signIn(page, { url });
    await openDrive(page);
    const more = async (name: string) => {
      await sidebar(page).getByRole("button", { name: "More" }).click();
      await choose(page, name);
    };
    const menu = async (name: string, entry: string) => {
      // Its buttons, or the days that it still has in the trash, follow the name.
      const shown = new RegExp(`^${name}( [A-Z].*)?$`);
      // "Plans" is found with or without such words behind it, but "Plans 2" is not: after the
      // space a capital letter has to follow.
      await page.getByRole("treeitem", { name: shown }).click({ button: "right" });
      await choose(page, entry);
    };
    const shows = (...shown: string[]) =>
      expect.poll(() => names(page)).toEqual(["Files", ...shown]);
    for (const inner of ["Old", "New"]) {
      await more("New folder");
      await typeName(page, "Plans");
      await menu("Plans", "New folder");
      await typeName(page, inner);
      await shows("Plans", inner);
      // The first "Plans", with "Old" in it, goes to the trash, which makes room for the second
      // one with "New".
      if (inner === "Old") await menu("Plans", "Delete");
    }
    await more("Open trash");
    // As a place for files, it would be coloured.
    const trash = page.getByRole("tree", { name: "Trash" });
    expect(await trash.getAttribute("data-over")).toBeNull();
    // The name is taken by then, so the folder returns as "Plans 2", and still has "Old" inside.
    await menu("Plans", "Restore");
    await page.getByText("Trash is empty").waitFor();
    await more("Back to space");
    await shows("Plans", "New", "Plans 2", "Old");

    await menu("Plans", "Delete");
    await more("Open trash");
    // Playwright dismisses dialogs when nobody listens, and the deletion would be called off. This
    // answer serves both attempts.
    page.on("dialog", (question) => question.accept());
    // With the service gone the deletion has to fail visibly, and the folder must stay in the
    // trash for the second attempt.
    await ownService.stop();
    await menu("Plans", "Delete permanently");
    await page.getByText("Failed to permanently delete").waitFor();
    await ownService.restart();
    await menu("Plans", "Delete permanently");
    await page.getByText("Trash is empty").waitFor();
    await more("Back to space");
    // The folder that was restored under another name is not touched by the deletion of its
    // namesake.
    await shows("Plans 2", "Old");
  },
);

journey(
  "a file comes back from the trash long after its deletion, in another browser too",
  async ({ page, otherPage, expect }) => {
    const account = await openMainThread(page, otherPage);
    mkdirSync(join(await filesFolder(account), "docs"));
    writeFileSync(join(await filesFolder(account), "docs/plan.md"), "plan");
    for (const one of [page, otherPage]) {
      await openFiles(one);
      await row(one, "docs").click();
    }
    // The trash is open and empty before the file is deleted, so the row has to arrive in this
    // browser without a reload.
    await sidebar(otherPage).getByRole("button", { name: "More" }).click();
    await choose(otherPage, "Open trash");
    await otherPage.getByText("Trash is empty").waitFor();
    await row(page, "plan.md").click({ button: "right" });
    await choose(page, "Move to Trash");
    // The row's name includes the place that the file came from, and it has to return there.
    const trashed = otherPage.getByRole("treeitem", { name: "plan.md Files/docs" });
    await trashed.getByRole("img", { name: "Permanently deleted in 7 days" }).waitFor();
    await trashed.click({ button: "right" });
    await choose(otherPage, "Restore");
    await otherPage.getByText("Trash is empty").waitFor();
    // In the first browser "docs" is still open, and the file that was restored elsewhere has to
    // show in it again.
    await expect.poll(() => names(page)).toEqual(["Files", "docs", "plan.md"]);
  },
);

journey(
  "a new skill opens its page, and keeps it when its folder gets a name",
  async ({ page, expect }) => {
    await signIn(page);
    await openDrive(page);
    await sidebar(page).getByRole("button", { name: "More" }).click();
    await choose(page, "New skill");
    await tabNamed(page, "New Skill").waitFor();
    await tree(page).getByRole("treeitem", { name: "New Skill", selected: true }).waitFor();
    await row(page, "New Skill").click({ button: "right" });
    await choose(page, "Rename");
    await typeName(page, "digest");
    // The rename reaches the folder within "skills", and must not leave a "New Skill" beside it.
    await expect.poll(() => names(page)).toEqual(["Files", "skills", "digest"]);
    // Of a folder that is no skill any more, it would show the file.
    await row(page, "digest").click();
    await page.getByRole("textbox", { name: "Skill name" }).waitFor();
    expect(await names(page)).toEqual(["Files", "skills", "digest"]);
  },
);
