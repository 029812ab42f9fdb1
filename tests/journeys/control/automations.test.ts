/*
 * Follows an automation from the form where it is made to the places that show it: the list,
 * another device, and the agent's calls in a thread. The assistant's panel is opened through the
 * page's runtime, after which the journeys work with the form by its labels and often by the
 * keyboard alone. They check how schedules are read back, that no typed letter is lost while code
 * loads, and where the focus goes when a dialog or the panel closes.
 */
import type { Page } from "playwright-core";
import { signIn } from "../../helpers/page/sign-in.ts";
import {
  button,
  messageBox,
  openActivity,
  send,
  transcript,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey, threadJourney } from "../journey.ts";

const field = (page: Page, name: string) => page.getByRole("textbox", { name, exact: true });

async function openAssistant(page: Page) {
  // The runtime has to have its assistant first. The call below skips itself silently where there
  // is no runtime, and the panel would then not open.
  await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.agents.spaceAssistant);
  await page.evaluate(() => window.__TOVANE_RUNTIME__?.actions.openAutomations());
  await page.getByRole("button", { name: /^Scheduled/ }).waitFor();
}

journey(
  "a schedule is chosen and read again in the picker, and listed on other devices",
  async ({ expect, page, otherPage }) => {
    const { email } = await signIn(page);
    await signIn(otherPage, { email });
    for (const each of [page, otherPage]) await openAssistant(each);
    await page.getByText("New automation").click();
    await field(page, "Name").and(page.locator(":focus")).waitFor();
    await page.keyboard.type("Daily standup");
    await button(page, "Schedule").click();
    await page.getByRole("option", { name: "Weekly" }).click();
    // "Weekly" begins with Monday to Friday, so these presses take days away: without Tue, Thu and
    // Fri, Monday and Wednesday are left.
    for (const day of ["Tue", "Thu", "Fri"]) await button(page, day).click();
    // Typed over the time that stands there.
    await field(page, "Time").focus();
    await page.keyboard.press("Home");
    // From the start of the field, the four digits replace hour and minute: 14 and 30, which the
    // list shows as 2:30 PM.
    await page.keyboard.type("1430");
    // So it counts without "Done".
    await field(page, "Name").click();
    await field(page, "Prompt").fill("Good morning");
    await page.keyboard.press("Enter");
    const weekly = "Every Monday and Wednesday at 2:30 PM";
    // The other device gets the automation without a reload.
    await otherPage.getByText(weekly).click();

    await button(otherPage, "Schedule").click();
    await button(otherPage, "Wed").and(otherPage.locator("[aria-pressed=true]")).waitFor();
    await otherPage.getByRole("option", { name: "Hourly" }).click();
    // Escape gives up the choice of "Hourly", so the button still has to show the weekly schedule.
    await otherPage.keyboard.press("Escape");
    await button(otherPage, "Schedule").filter({ hasText: weekly }).click();
    await otherPage.getByRole("option", { name: "Custom" }).click();
    // Minute 0, hour 9, and the second Monday of a month: 1 is the weekday and #2 says which one.
    // The picker can show this without the expression, as "Monthly" with the week "Second", and
    // that is what the first device has to find.
    await field(otherPage, "Cron expression").fill("0 9 * * 1#2");
    await otherPage.keyboard.press("Enter");
    await button(otherPage, "Save").click();
    await page.getByText("Every second Monday at 9:00 AM").click();
    await button(page, "Schedule").click();
    await page.getByRole("option", { name: "Monthly", selected: true }).waitFor();
    expect(await button(page, "Week").innerText()).toBe("Second");
  },
);

threadJourney("the agent's calls say when an automation runs, and lead there", async ({ page }) => {
  await send(page, "[mock:automation]");
  await transcript(page).getByText("I look at your notes").waitFor();
  await waitForSavedReply(page);
  await openActivity(page);
  // A locator searches anew each time it is used, so the first and the last link are those in the
  // thread at that moment.
  const links = transcript(page).getByRole("link", { name: "Morning check" });
  await transcript(page)
    .getByText("Created automation")
    .click({ position: { x: 5, y: 5 } });
  await transcript(page).getByText("Every Monday, Tuesday").waitFor();
  await links.first().click();
  // The changed name gives the form something to lose, without which there would be no question
  // about discarding it.
  await field(page, "Name").fill("Evening check");
  // A press beside the dialog asks first, and leaves the keyboard in it.
  await page.mouse.click(5, 300);
  await button(page, "Keep editing").click();
  await page.keyboard.press("Tab");
  await page.getByRole("dialog").locator(":focus").waitFor();
  await button(page, "Close").click();
  await button(page, "Discard").click();
  await links.last().click();
  await transcript(page).getByText("Is there anything new in these notes?").waitFor();
});

journey("what is typed before the form is there stands in it", async ({ expect, page }) => {
  await signIn(page);
  let letGo = () => {};
  // The function given to a promise runs at once, so letGo already is the resolver when the
  // journey calls it further down.
  const isTyped = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  // Holds back the form's code until the name is typed. The route has to stand before the panel is
  // opened, or the code could arrive unhindered.
  await page.route("**/assets/automation-panel*", async (route) => {
    await isTyped;
    await route.continue();
  });
  await openAssistant(page);
  await page.getByText("New automation").click();
  // There is no field yet to take these letters; the page has to keep them for the form.
  await page.keyboard.type("Daily standup");
  letGo();
  // The form appears some time after its code is let go, so the value is asked for repeatedly.
  await expect.poll(() => field(page, "Name").inputValue()).toBe("Daily standup");
});

threadJourney("what had the keyboard hands it on when it goes", async ({ expect, page }) => {
  await openAssistant(page);
  await page.getByText("New automation").click();
  await field(page, "Name").fill("Daily standup");
  await field(page, "Prompt").fill("Good morning");
  await button(page, "Create").click();
  // A press that leads into the page opens a menu as any other.
  await messageBox(page).click();
  await button(page, "Automation options").click();
  await page.getByRole("menuitem", { name: "Disable automation" }).click();
  await page.getByText("Disabled").waitFor();
  // This time the menu is opened by the keyboard, so that the focus has a place to return to once
  // the automation is deleted.
  await button(page, "Automation options").press("Enter");
  await page.getByRole("menuitem", { name: "Delete automation" }).click();
  await button(page, "Delete").click();
  // The deleted automation's view takes its buttons with it. The focus has to go to the list's
  // heading button rather than get lost.
  await page
    .getByRole("button", { name: /^Scheduled/ })
    .and(page.locator(":focus"))
    .waitFor();

  await page.keyboard.press("Control+w");
  await messageBox(page).and(page.locator(":focus")).waitFor();
  await page.keyboard.type("Hello");
  // Typed without a press into the box first: the letters arrive only if closing the panel has
  // really handed over the keyboard.
  expect(await messageBox(page).innerText()).toBe("Hello");
});
