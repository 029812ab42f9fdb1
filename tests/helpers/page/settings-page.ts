import type { Page } from "playwright-core";
import { chooseInAccountMenu } from "./sidebar.ts";

/** Their navigation, by its name in the language of the page. */
export const settings = (page: Page, name = "Settings") => page.getByRole("navigation", { name });

/** Opens the settings from the account menu, in English. */
export async function openSettings(page: Page) {
  await chooseInAccountMenu(page, "Settings");
  await settings(page).waitFor();
}

/** In the open settings. */
export async function chooseLanguage(page: Page, name: string) {
  await page.getByRole("button", { name: "Language" }).click();
  await page.getByRole("option", { name }).click();
}
