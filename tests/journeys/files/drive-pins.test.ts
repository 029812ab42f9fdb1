/*
 * Takes one page through the life of a pinned folder: two folders are made, one is pinned, and its
 * tree is then filled, emptied, edited, reloaded, sorted and unpinned. A pinned folder leaves the
 * drive's tree and becomes a tree of its own, named after the folder. The steps share one drive,
 * so each relies on the folders and pins that the step before has left.
 */
import { openDrive, row, tree } from "../../helpers/page/drive-tab.ts";
import { sidebar } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

journey("a pinned folder stands above every tab with what lies in it", async ({ page, expect }) => {
  await signIn(page);
  await openDrive(page);
  await row(page, "Files").waitFor();
  const field = page.getByRole("textbox", { name: "Name" });
  const create = async (name: string) => {
    await page.getByRole("menuitem", { name: "New folder" }).click();
    await field.fill(name);
    await field.press("Enter");
    // The next round fills the same locator, so it must not start while the old field is still
    // there.
    await field.waitFor({ state: "detached" });
  };
  for (const name of ["Projects", "Wool"]) {
    await tree(page).click({ button: "right", position: { x: 100, y: 300 } });
    await create(name);
  }
  await row(page, "Projects").hover();
  await row(page, "Projects").getByRole("button", { name: "Pin" }).click();
  await row(page, "Projects").waitFor({ state: "detached" });

  const pinned = page.getByRole("tree", { name: "Projects" });
  const pinnedRow = (name: string) => pinned.getByRole("treeitem", { name });
  // It moves the rows below it.
  await pinnedRow("Projects").waitFor();
  await row(page, "Wool").dragTo(pinnedRow("Projects"));
  await row(page, "Wool").waitFor({ state: "detached" });
  await pinnedRow("Wool").dragTo(tree(page), { targetPosition: { x: 100, y: 300 } });
  await row(page, "Wool").waitFor();

  // The drive is left here, so the steps up to the reload work on the pinned tree alone.
  await sidebar(page).getByRole("button", { name: "Chats" }).click();
  await pinnedRow("Projects").click({ button: "right" });
  await create("Looms");
  await pinnedRow("Looms").click();
  await page.keyboard.press("Delete");
  // Without this wait, the one after Undo could be met by a row that is not yet deleted.
  await pinnedRow("Looms").waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Undo" }).click();
  await pinnedRow("Looms").waitFor();
  await page.reload();
  await pinnedRow("Looms").waitFor();

  // One pin that is dragged onto another is sorted, and moves nowhere else.
  await openDrive(page);
  await row(page, "Wool").hover();
  await row(page, "Wool").getByRole("button", { name: "Pin" }).click();
  const pins = page.getByRole("region", { name: "Pinned" }).getByRole("tree");
  // This reads the trees at once and does not wait for them, so its callers poll it.
  const pinNames = () => pins.evaluateAll((trees) => trees.map(({ ariaLabel }) => ariaLabel));
  await expect.poll(pinNames).toEqual(["Projects", "Wool"]);
  const wool = page.getByRole("tree", { name: "Wool" }).getByRole("treeitem");
  await wool.dragTo(pinnedRow("Projects"));
  await expect.poll(pinNames).toEqual(["Wool", "Projects"]);
  // Wool is missing from this list, which shows that the drop changed the order of the pins and
  // did not put Wool into Projects.
  expect(await pinned.getByRole("treeitem").allInnerTexts()).toEqual(["Projects", "Looms"]);

  await pinnedRow("Projects").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Unpin" }).click();
  await openDrive(page);
  await row(page, "Looms").waitFor();
  // A count does not wait, so it is taken only once Looms is back in the drive's tree.
  expect(await pinned.count()).toBe(0);
});
