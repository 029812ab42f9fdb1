import type { Page } from "playwright-core";
import { panelsOf } from "./panels.ts";
import { shownThread } from "./thread-pane.ts";

export const sidebar = (page: Page) => page.getByRole("complementary", { name: "Sidebar" });
export const chatRows = (page: Page) => page.getByRole("list", { name: "Chats" }).locator("li");
/** By its title; the rows of an agent's other chats hold the agent's name too. */
export const chatRow = (page: Page, title: string) =>
  chatRows(page).getByRole("button", { name: new RegExp(`^${title}`) });
export const unreadMark = (page: Page, title: string) =>
  chatRow(page, title).getByRole("img", { name: "Unread" });
export const accountButton = (page: Page) =>
  sidebar(page).getByRole("button", { name: "Account", exact: true });
/** Is there while this space is open, in any language. */
export const openSpace = (page: Page, name: string) =>
  page.locator(`nav [aria-description="${name}"]`).last();

/** Its key may follow the name. */
const menuItem = (page: Page, name: string) =>
  page.getByRole("menuitem", { name: new RegExp(`^${name}`) });

export async function newConversation(page: Page) {
  await sidebar(page).getByRole("button", { name: "Create" }).click();
  await menuItem(await panelsOf(page), "New conversation").click();
  await shownThread(page, "New Thread").waitFor();
}

export async function chooseInChatMenu(page: Page, title: string, entry: string) {
  await chatRow(page, title).click({ button: "right" });
  await menuItem(page, entry).click();
}

/** Goes down the account menu by these entries. */
export async function chooseInAccountMenu(page: Page, ...entries: string[]) {
  await accountButton(page).click();
  const panels = await panelsOf(page);
  for (const entry of entries) await menuItem(panels, entry).click();
}

/** To another space of the account in use. */
export async function switchSpace(page: Page, name: string) {
  await chooseInAccountMenu(page, "Switch account");
  const panels = await panelsOf(page);
  await panels.getByRole("menuitem", { name: await signedInAddress(page) }).click();
  await panels.getByRole("menu").last().getByText(name, { exact: true }).click();
  await openSpace(page, name).waitFor();
}

export async function openSpaceForm(page: Page) {
  await chooseInAccountMenu(page, "Switch account", "Manage accounts");
  // The members of the open space, which the accounts may cover, have such buttons too.
  const account = page.getByRole("region", { name: await signedInAddress(page) });
  await account.getByRole("button", { name: "Options for" }).click();
  await menuItem(page, "Create new space").click();
  await page.getByRole("heading", { name: "Create a space" }).waitFor();
}

export const signedInAddress = (page: Page) =>
  page.evaluate(() => window.__TOVANE_RUNTIME__?.session.user?.email);
