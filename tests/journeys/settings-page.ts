import type { Page } from "playwright-core";
import { chooseInAccountMenu } from "./sidebar.ts";

/** Their navigation, by its name in the language of the page. */
export const settings = (page: Page, name = "Settings") => page.getByRole("navigation", { name });

/** Opens the settings from the account menu, in English. */
export async function openSettings(page: Page) {
  await chooseInAccountMenu(page, "Settings");
  await settings(page).waitFor();
}

export async function choose(page: Page, setting: string, option: string) {
  await page.getByRole("button", { name: setting, exact: true }).click();
  await page.getByRole("option", { name: option }).click();
}
