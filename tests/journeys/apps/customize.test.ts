/*
 * Drives the surface that Control+Shift+X opens, mostly by keyboard, and in the last test on two
 * pages of one user. Two shared locators narrow everything to that surface and to its
 * `aria-current` element, whose text the first test reads as the section shown. `open` is the way
 * in and needs a page that shows the message box, so it comes after signing in or reloading.
 */
import type { Page } from "playwright-core";
import { signIn } from "../../helpers/page/sign-in.ts";
import { journey, threadJourney } from "../journey.ts";

const surface = (page: Page) => page.locator("[data-app-surface]");
const current = (page: Page) => surface(page).locator("[aria-current]");

/**
 * The shortcut waits for the message box, so it isn't pressed at a page that is still being drawn.
 * The second wait lets callers send the next key straight away.
 */
async function open(page: Page) {
  await page.getByRole("textbox", { name: "Message" }).waitFor();
  await page.keyboard.press("Control+Shift+X");
  await current(page).waitFor();
}

journey(
  "its sections are one key apart, and it opens where it was left",
  async ({ page, expect }) => {
    // Polled because the section changes some time after the key press; a single read could still
    // find the old one.
    const is = (section: string) => expect.poll(() => current(page).innerText()).toBe(section);
    await signIn(page);
    await open(page);
    await is("Integrations");
    await page.keyboard.press("Tab");
    await is("Skills");

    // The search has the keyboard now, and still Tab leads on.
    await page.getByPlaceholder("Search skills by name").and(page.locator(":focus")).fill("any");
    await page.keyboard.press("Tab");
    await is("Integrations");
    // Tab has just led from Skills round to Integrations, so Shift+Tab has to go round the other
    // way and end at Skills again.
    await page.keyboard.press("Shift+Tab");
    await is("Skills");

    // A reload drops what the page held in memory. Skills was shown last, so it must come back in
    // place of Integrations, where the surface opened the first time.
    await page.reload();
    await open(page);
    await is("Skills");
    // The first leaves the search.
    await page.locator("input:focus").press("Escape");
    await page.keyboard.press("Escape");
    await surface(page).waitFor({ state: "detached" });

    // Opened by a link, it has the keys at once, though the page began by catching words for the message box.
    await page.goto("/ref/store");
    await page.getByText("Install apps for your AI").waitFor();
    await page.keyboard.press("Tab");
    await is("Integrations");
  },
);

threadJourney(
  "the arrows lead from its search to the cards, and Enter opens one",
  async ({ page }) => {
    // Looked up anew at each use. Joined to another locator with `and`, it makes an action wait
    // until that very element has the focus. Without it `press` would focus the element itself and
    // hide a focus that went astray.
    const focused = page.locator(":focus");
    await open(page);
    await page
      .getByRole("button", { name: /^Open / })
      .first()
      .waitFor();
    await page.keyboard.press("/");
    const search = page.getByPlaceholder("Search integrations").and(focused);
    // As with an input method that offers words.
    const choice = { key: "ArrowDown", isComposing: true, bubbles: true };
    // This arrow belongs to the input method's list of words, so it must not move the focus. If it
    // did, `search` would match nothing in the next line, as it includes `:focus`.
    await search.dispatchEvent("keydown", choice);
    await search.press("ArrowDown");
    await page
      .getByRole("button", { name: /^Open / })
      .first()
      .and(focused)
      .press("ArrowRight");
    await page.getByRole("button", { name: "Connect account" }).and(focused).press("ArrowLeft");
    await page
      .getByRole("button", { name: /^Open / })
      .first()
      .and(focused)
      .press("Enter");
    await page.getByText("What it can do").waitFor();
    // Inside the opened card the arrow leads to the button back, and Enter there returns to the
    // sections.
    await page.keyboard.press("ArrowDown");
    await page.getByRole("button", { name: "Integrations" }).and(focused).press("Enter");
    await current(page).waitFor();
  },
);

journey(
  "a skill is made, listed and deleted, on each device of the user",
  async ({ page, otherPage }) => {
    const pages = [page, otherPage];
    const { email } = await signIn(page);
    // The same email makes both pages devices of one user.
    await signIn(otherPage, { email });
    for (const device of pages) {
      await open(device);
      await device.keyboard.press("Tab");
      // Both lists are seen empty before the skill is made, so its later appearance is a change
      // that reached each page.
      await device.getByText("No skills installed yet.").waitFor();
    }
    await page.getByRole("button", { name: "New skill" }).click();
    await page.getByRole("textbox", { name: "Skill name" }).waitFor();
    // Making the skill led this page to its name field, so the surface is opened again here. The
    // other page isn't touched and has to show the new entry by itself.
    await open(page);

    // Names match without regard to case unless `exact` is set, and then the "New skill" button
    // would be found as well.
    const skill = (device: Page) =>
      surface(device).getByRole("button", { name: "New Skill", exact: true });
    for (const device of pages) {
      await device.getByRole("button", { name: "Always active 1" }).waitFor();
      await skill(device).waitFor();
    }
    await skill(page).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Delete" }).click();
    for (const device of pages) await skill(device).waitFor({ state: "detached" });
  },
);
