/*
 * Uses the app by keyboard where a screen covers it or where a new user answers the first
 * questions. Both journeys move with tabTo, which fails if Tab does not reach a button, and both
 * end with the keyboard in the message box, without a click on it.
 */
import type { Page } from "playwright-core";
import { settings } from "../../helpers/page/settings-page.ts";
import { chooseInAccountMenu } from "../../helpers/page/sidebar.ts";
import { askForCode, enterCode } from "../../helpers/page/sign-in.ts";
import {
  button,
  messageBox,
  openMainThread,
  send,
  shownThread,
  textIn,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/** Presses Tab until this has the keyboard; fails when that takes longer than once around a page. */
async function tabTo(page: Page, name: string) {
  const target = button(page, name);
  await target.waitFor();
  for (let presses = 0; presses < 20; presses++) {
    await page.keyboard.press("Tab");
    // Looks once, without waiting. As Tab comes first, a button that already had the keyboard is
    // left and must be reached again.
    if (await target.and(page.locator(":focus")).count()) return;
  }
  throw new Error(`Tab does not lead to "${name}"`);
}

journey("what lies behind the accounts takes no keys", async ({ expect, page }) => {
  await openMainThread(page);
  await send(page, "[mock:approval]");
  await button(page, "Allow").waitFor();
  await chooseInAccountMenu(page, "Switch account", "Manage accounts");
  const heading = page.getByRole("heading", { name: "Welcome back" });
  await heading.waitFor();
  // None of these may reach the thread behind. The checks after the accounts close would tell:
  // Allow must still wait for an answer, the work area must be hidden and no settings open.
  for (const key of ["Control+Enter", "Control+k", "Control+p", "Control+,"])
    await page.keyboard.press(key);
  await tabTo(page, "Add user account");
  await tabTo(page, "More options");
  await button(page, "More options").click();
  await page.getByRole("menuitem", { name: "Log out" }).waitFor();
  // This Escape may close the menu alone; the next one closes the accounts.
  await page.keyboard.press("Escape");
  await page.getByRole("menu").waitFor({ state: "detached" });
  expect(await heading.isVisible()).toBe(true);

  await page.keyboard.press("Escape");
  await heading.waitFor({ state: "detached" });
  expect(await button(page, "Allow").isVisible()).toBe(true);
  expect(await button(page, "Show work area").isVisible()).toBe(true);
  expect(await settings(page).count()).toBe(0);
  await messageBox(page).and(page.locator(":focus")).waitFor();
});

journey("a new user needs no mouse", async ({ expect, page }) => {
  await page.goto("/");
  // A random address makes this a new user on every run.
  await enterCode(page, await askForCode(page, `${crypto.randomUUID()}@test.example`));
  for (const answer of ["Social media", "Skip for now", "Chat here in Tovane"]) {
    // Waits for the button to come, so the step between two questions needs no wait of its own.
    await tabTo(page, answer);
    await page.keyboard.press("Enter");
  }
  await shownThread(page, "Tovane").waitFor();
  await messageBox(page).and(page.locator(":focus")).waitFor();
  await page.keyboard.type("Hello");
  expect(await textIn(messageBox(page))).toBe("Hello");
});
