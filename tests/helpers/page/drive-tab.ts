/*
 * Finds the drive's parts by role and accessible name, as locators that look their element up anew
 * at each use. `openFiles` builds on `openDrive` and `row`, while `filesFolder` asks the service
 * instead of the page.
 */
import type { Locator, Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { sidebar } from "./sidebar.ts";
import type { TestAccount } from "./sign-in.ts";

export const tree = (page: Page) => page.getByRole("tree", { name: "Drive" });
export const row = (page: Page, name: string) => tree(page).getByRole("treeitem", { name });
/** The names that are drawn. */
export const names = (page: Page) => tree(page).getByRole("treeitem").allTextContents();

/** The folder in which the service keeps the storage "Files" of a space. */
export async function filesFolder({ url, spaceId }: TestAccount): Promise<string> {
  const { body } = await ask(url, "GET /dev/drive");
  // A space that the answer does not list makes this throw.
  return body.find((one: { spaceId: string }) => one.spaceId === spaceId).folder;
}

export const openDrive = (page: Page) =>
  sidebar(page).getByRole("button", { name: "Drive" }).click();

export async function openFiles(page: Page) {
  await openDrive(page);
  await row(page, "Files").click();
}

/** As a person drops them from another program. */
export async function dropFiles(page: Page, target: Locator, ...files: string[]) {
  const { x, y } = (await target.boundingBox()) ?? { x: 0, y: 0 };
  const devTools = await page.context().newCDPSession(page);
  const data = { items: [], files, dragOperationsMask: 1 };
  // The page must have accepted the drag before a drop counts, hence the order. A target at (200,
  // 300) is hit at (250, 310).
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await devTools.send("Input.dispatchDragEvent", { type, data, x: x + 50, y: y + 10 });
  }
}
