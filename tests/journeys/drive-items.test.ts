/*
 * Changes folders in the drive tree of one browser and checks after the steps that a second one
 * follows. The steps build on each other: each uses the folder, and the selected row, that the
 * step before has left.
 */
import type { Page } from "playwright-core";
import { names, openDrive, row, tree } from "./drive-tab.ts";
import { journey } from "./journey.ts";
import { sidebar } from "./sidebar.ts";
import { openMainThread, patiently } from "./thread-pane.ts";

const choose = (page: Page, name: string) => page.getByRole("menuitem", { name }).click();

async function typeName(page: Page, name: string) {
  const field = page.getByRole("textbox", { name: "Name" });
  await field.fill(name);
  await field.press("Enter");
  await field.waitFor({ state: "detached" });
}

journey(
  "folders of the drive are made, renamed, deleted and brought back in every browser",
  async ({ page, otherPage, expect }) => {
    await openMainThread(page, otherPage);
    for (const one of [page, otherPage]) await openDrive(one);
    // Compares whole lists in their order. "Old" lies in "Plans", which the second browser has not
    // opened: for "Plans" and "Old" the first must show Files, Plans, Old, and the second Files,
    // Plans.
    const shows = async (...shown: string[]) => {
      await expect.poll(() => names(page), patiently).toEqual(["Files", ...shown]);
      const atTop = shown.filter((name) => name !== "Old");
      await expect.poll(() => names(otherPage), patiently).toEqual(["Files", ...atTop]);
    };
    await sidebar(page).getByRole("button", { name: "More" }).click();
    await choose(page, "New folder");
    await page.screenshot({ path: "/tmp/items-1.png" });
    await typeName(page, "Plans");
    await row(page, "Plans").click({ button: "right" });
    await page.screenshot({ path: "/tmp/items-2.png" });
    await choose(page, "New folder");
    await typeName(page, "Old");
    await shows("Plans", "Old");

    await row(page, "Plans").click({ button: "right" });
    await choose(page, "Rename");
    // "Files" is the name of the row at the top, so it is refused and the folder stays "Plans".
    await typeName(page, "Files");
    await page.getByText("Name already exists").waitFor();
    await page.screenshot({ path: "/tmp/items-3.png" });
    // Enter on the tree opens the name field again for the selected row, which typeName then
    // fills.
    await tree(page).press("Enter");
    await typeName(page, "Ideas");
    await shows("Ideas", "Old");

    await tree(page).press("Delete");
    // Without names both trees must be down to "Files": deleting "Ideas" takes "Old" along, and
    // Undo has to bring back both.
    await shows();
    await page.screenshot({ path: "/tmp/items-4.png" });
    await page.getByRole("button", { name: "Undo" }).click();
    await shows("Ideas", "Old");
  },
);
