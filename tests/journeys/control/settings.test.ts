/*
 * Finds its way through the settings by search, by link and by keyboard, and checks that a section
 * stays in its place below the search field. That place is measured in pixels and asked for
 * repeatedly, since scrolling and layout take time. Window sizes are set before anything is
 * measured, because the expected distance depends on the width. The last journey changes the space
 * underneath an open dialog.
 */
import type { Page, Route } from "playwright-core";
import { expect } from "vitest";
import { settings } from "../../helpers/page/settings-page.ts";
import { signIn, storeAccount } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

const search = (page: Page) => page.getByPlaceholder("Search settings…");
const rows = (page: Page) => settings(page).getByRole("button");
const title = (page: Page, name: string) => page.getByRole("heading", { name, exact: true });

/** How far it is from the search field to a title, in pixels. */
async function belowSearch(page: Page, name: string): Promise<number> {
  // Measures from the element around the input, which is the field as it is seen.
  const [field, heading] = [search(page).locator(".."), title(page, name)];
  const [above, below] = [await field.boundingBox(), await heading.boundingBox()];
  // The title's top less the field's bottom: a field at 20 that is 40 high and a title at 90 give
  // 30. An element without a box gives NaN, which is close to no number, so a poll goes on.
  return Number(below?.y) - Number(above?.y) - Number(above?.height);
}

/**
 * A precision of -1 allows a difference of less than 5, so anything between 25 and 35 pixels will
 * do.
 */
const standsBelowSearch = (page: Page, name: string) =>
  expect.poll(() => belowSearch(page, name)).toBeCloseTo(30, -1);

journey(
  "the search leads to a section, and Escape out of the settings",
  async ({ page, expect }) => {
    await page.setViewportSize({ width: 1400, height: 800 });
    // Catches the request for the code of the settings and keeps it waiting. The promise gives out
    // the route, with which the journey lets it go later.
    const held = new Promise<Route>((resolve) => page.route(/\/settings-page-/, resolve));
    await signIn(page);
    await page.keyboard.press("Control+,");
    const route = await held;
    // Two letters are typed before there is a field and the third after it. "Computers" is the
    // single result for "pty" only if the early ones were kept.
    await page.keyboard.type("pt");
    await route.continue();
    await search(page).and(page.locator(":focus")).waitFor();
    await page.keyboard.type("y");
    await expect.poll(() => rows(page).allInnerTexts()).toEqual(["Computers"]);
    await rows(page).click();
    await standsBelowSearch(page, "Computers");
    expect(await search(page).inputValue()).toBe("");

    await search(page).fill("pty");
    // The first Escape empties the search, and the next one leaves the settings.
    await page.keyboard.press("Escape");
    expect(await search(page).inputValue()).toBe("");
    await page.keyboard.press("Escape");
    await search(page).waitFor({ state: "detached" });

    await page.keyboard.press("Control+,");
    await search(page).fill("name");
    await page.getByRole("textbox", { name: "Space name" }).fill("Draft");
    // The shortcut also works from within a field: it leads back to the search and empties it.
    await page.keyboard.press("Control+,");
    await search(page).and(page.locator(":focus")).waitFor();
    expect(await search(page).inputValue()).toBe("");
    await page.getByRole("textbox", { name: "Space name" }).focus();
    // From a field of a section, Escape leaves the settings open; it takes another one to close
    // them.
    await page.keyboard.press("Escape");
    await search(page).waitFor();
    await page.keyboard.press("Escape");
    await search(page).waitFor({ state: "detached" });
  },
);

journey("a link opens a section, which stays as the page changes", async ({ page, expect }) => {
  await page.setViewportSize({ width: 1400, height: 800 });
  // The account is stored before the page opens, so that the link leads straight to the section.
  await storeAccount(page, { spaces: ["Home", "Work"] });
  await page.goto("/ref/settings/api-keys");
  await standsBelowSearch(page, "API Keys");
  const current = settings(page).locator("[aria-current]");
  expect(await current.innerText()).toBe("API keys");

  await page.setViewportSize({ width: 900, height: 800 });
  // The narrow layout has more between the search and the title, about 90 pixels instead of 30.
  await expect.poll(() => belowSearch(page, "API Keys")).toBeCloseTo(90, -1);
  await page.evaluate(() => window.__TOVANE_RUNTIME__?.locale.setLocale("de"));
  // The German title shows that the language has really changed. Without this wait, both changes
  // could fall together and move nothing.
  await settings(page, "Einstellungen").waitFor();
  await page.evaluate(() => window.__TOVANE_RUNTIME__?.locale.setLocale("en"));
  await expect.poll(() => belowSearch(page, "API Keys")).toBeCloseTo(90, -1);
  await search(page).press("Tab");
  // Moving the focus on from the search must not scroll the section away.
  expect(await belowSearch(page, "API Keys")).toBeCloseTo(90, -1);

  await page.goto("/ref/settings/browser-history");
  // This address leads to the profile, which the locator finds as the current entry after the new
  // page load.
  await expect.poll(() => current.innerText()).toBe("My profile");
});

journey("a dialog about a space closes with it", async ({ page }) => {
  await signIn(page, { spaces: ["Home", "Work"] });
  await page.goto("/ref/settings/computers");
  await page.getByRole("button", { name: "Add computer" }).click();
  await page.getByRole("menuitem", { name: "Add other computer" }).click();
  const dialog = page.getByRole("dialog");
  await dialog.waitFor();
  await page.evaluate(() => {
    const { space } = window.__TOVANE_RUNTIME__ ?? {};
    // Needs a second space to change to, which is why the journey signs in with two.
    const other = space?.spaces.find(({ id }) => id !== space.currentSpaceId);
    void space?.setCurrentSpace(String(other?.id));
  });
  await dialog.waitFor({ state: "detached" });
});
