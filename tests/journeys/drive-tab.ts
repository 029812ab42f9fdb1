/*
 * Finds and opens the drive in the sidebar, and asks the service where a space's files lie on
 * disk.
 */
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { sidebar } from "./sidebar.ts";
import type { TestAccount } from "./sign-in.ts";

export const tree = (page: Page) => page.getByRole("tree", { name: "Drive" });
/**
 * A name given as a string matches any part of the row's name, whatever the case, so "Plan" would
 * find "Plans" too.
 */
export const row = (page: Page, name: string) => tree(page).getByRole("treeitem", { name });
/** Those that are drawn. */
export const names = (page: Page) => tree(page).getByRole("treeitem").allTextContents();

/** The folder in which the service keeps the storage "Files" of a space. */
export async function filesFolder({ url, spaceId }: TestAccount): Promise<string> {
  // The answer lists the storages of several spaces; without one for this space, reading its
  // folder throws.
  const { body } = await ask(url, "GET /dev/drive");
  return body.find((one: { spaceId: string }) => one.spaceId === spaceId).folder;
}

export const openDrive = (page: Page) =>
  sidebar(page).getByRole("button", { name: "Drive" }).click();

export async function openFiles(page: Page) {
  await openDrive(page);
  await row(page, "Files").click();
}
