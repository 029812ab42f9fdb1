/*
 * Checks the list of browsers on a cloud computer's card: the tabs and proxy rows of the built-in
 * browser, and the pairing of the user's own. Both journeys begin with openBrowsers, which has a
 * mock message open a window and hands back the card with a finder for its buttons. Many rows
 * carry their state in their name, so finding a row by its new name also shows that the step
 * before it has worked.
 */
import type { Page } from "playwright-core";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { send } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/** Opens the list of a cloud computer's browsers, whose built-in one has a window with so many tabs. */
async function openBrowsers(page: Page, tabCount: number) {
  await signIn(page);
  await send(page, `[mock:browser-tabs,${tabCount}]`);
  // The settings wait for this reply, so the window and its tabs are there before the card is
  // looked at.
  await page.getByText("The browser is open.").waitFor();
  await openSettings(page);
  const card = page.getByRole("group", { name: "Cloud computer" });
  const row = (name: string | RegExp) => card.getByRole("button", { name });
  await row("Browsers").click();
  return { card, row };
}

journey(
  "a window shows its tabs ten by ten, and no proxy or solver is claimed",
  async ({ page, expect }) => {
    const { card, row } = await openBrowsers(page, 23);
    await row("Tovane browser").click();
    // A click elsewhere on the row offers what can be done with the session.
    await row(/^Session$/)
      .locator("svg")
      .click();
    const tabs = row(/^Page \d+$/);
    await expect.poll(() => tabs.count()).toBe(10);
    // Of 23 tabs, 10 are shown and 13 hidden. Ten more leave 3, and the button then offers just
    // those.
    await row("Show 10 more · 13 hidden").click();
    await row("Show 3 more · 3 hidden").click();
    await expect.poll(() => tabs.count()).toBe(23);
    expect(await row(/^Show/).count()).toBe(0);
    await row("Page 7").click();
    const closeTab = page.getByRole("menuitem", { name: "Close tab" });
    // The entry must have this name and also be the one marked as dangerous.
    await closeTab.and(page.locator("[data-menu-row=danger]")).click();
    await expect.poll(() => tabs.count()).toBe(22);

    await row("Managed proxy · Direct").click();
    await page.getByRole("menuitem", { name: "Turn on" }).click();
    // Turning it on puts a reason where "Direct" stood, and a retry has to end at that same
    // reason.
    await row("Managed proxy · There is no proxy here").click();
    await page.getByRole("menuitem", { name: "Retry" }).click();
    await row("Managed proxy · There is no proxy here").waitFor();
    await row("Automatic verification · Unavailable").waitFor();
    expect(await card.innerText()).toContain("Tovane browser\n· There is no proxy here");
  },
);

journey("the user's own browser is connected once it is paired", async ({ context, page }) => {
  const { row } = await openBrowsers(page, 1);
  // The wait starts before the click, or a page that opens quickly could be missed.
  const opening = context.waitForEvent("page");
  await row("Connect browser").click();
  const pairing = await opening;
  await row("Chrome · Control disconnected").waitFor();
  await pairing.getByRole("button", { name: "Pair" }).click();
  await pairing.getByText("Chrome is connected.").waitFor();
  await row("Chrome · Control connected").click();
  await page.getByRole("menuitem", { name: "Disconnect" }).click();
  await row("Chrome · Control disconnected").waitFor();
});
