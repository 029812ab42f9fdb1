/*
 * Sets rules and limits for the agent's tools in the settings, then has scripted replies run into
 * them in a thread. The helpers find a rule by its label and change its policy, and they wait
 * until the change is uploaded, so that the thread, which may be in another window, is tried
 * against the new rule. The journeys go from a plain policy to a limit on a count and then to a
 * rule with conditions.
 */
import type { Page } from "playwright-core";
import { waitForUploads } from "../../helpers/page/local-database.ts";
import { openSignedIn, signIn } from "../../helpers/page/sign-in.ts";
import {
  button,
  openMainThread,
  play,
  send,
  transcript,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const address = "/ref/settings/ai-tool-policies";
const policies = (page: Page) => page.getByRole("region", { name: "Tool Policies" });
/**
 * The label must match as a whole: "Terminal" and "Terminal actions" are two groups, and the last
 * journey reads one after it has edited the other.
 */
const rule = (page: Page, label: string) =>
  policies(page).getByRole("group", { name: label, exact: true });
/**
 * Matches by the beginning, since the button's text goes on with the conditions once there are
 * some.
 */
const conditionsOf = (page: Page, label: string) =>
  rule(page, label).getByRole("button", { name: /^Conditions/ });
const removeButton = (page: Page, label: string) =>
  rule(page, label).getByRole("button", { name: "Remove rule" });

/**
 * The button to remove a rule shows that there is one. If the rule has been there before, as when
 * "Block" becomes "Ask", that wait ends at once, and the one for the uploads is what holds the
 * caller back until the service has the change.
 */
async function choosePolicy(page: Page, label: string, policy: string) {
  await rule(page, label).getByRole("button", { name: "Policy" }).click();
  await page.getByRole("option", { name: new RegExp(`^${policy}`) }).click();
  await removeButton(page, label).waitFor();
  await waitForUploads(page);
}

/**
 * Falls under "Write files" because of its action: the refusal names the condition as "fs" where
 * action is "write".
 */
const write = { tool: "fs", input: { action: "write", path: "a.txt", content: "x" } };

journey("the agent obeys a rule that is set in another window", async ({ page, otherPage }) => {
  const { email } = await openMainThread(page);
  await signIn(otherPage, { email });
  await otherPage.goto(address);

  await choosePolicy(otherPage, "Write files", "Block");
  await play(page, write);
  await transcript(page).getByText("(failed)").click();
  await transcript(page).getByText('"fs" where action is "write"').waitFor();
  await waitForSavedReply(page);

  await choosePolicy(otherPage, "Write files", "Ask");
  await play(page, write);
  await button(page, "Allow").click();
  await transcript(page).getByText("(new)").waitFor();

  await removeButton(otherPage, "Write files").click();
  await removeButton(otherPage, "Write files").waitFor({ state: "detached" });
  // The button has gone with the keyboard.
  await otherPage.keyboard.press("Shift+Tab");
  // The policy button of the same row has to take the focus that the removed button had, so that
  // one step back with Tab arrives there.
  const policy = rule(otherPage, "Write files").getByRole("button", { name: "Policy" });
  await policy.and(otherPage.locator(":focus")).waitFor();
});

journey("a reply that would pass a limit asks to go on", async ({ page }) => {
  await openMainThread(page);
  await page.goto("/ref/settings/ai-limits");
  await page.getByRole("button", { name: "Files modified" }).click();
  await page.getByRole("option", { name: "Custom" }).click();
  const limit = page.getByRole("spinbutton", { name: "Limit of Files modified" });
  await limit.fill("1");
  // Leaving the field and coming back with Tab selects what stands in it. The "2" typed next
  // therefore replaces the "1"; added to it, it would make 12, and five files would pass without a
  // question.
  for (const key of ["Tab", "Shift+Tab"]) await page.keyboard.press(key);
  await waitForUploads(page);
  await page.keyboard.type("2\n");
  await waitForUploads(page);
  await openSignedIn(page);
  // With a limit of 2, files 1 and 2 are written and file 3 asks. Allowing it lets 3 and 4
  // through, so file 5 is the next to ask.
  await send(page, "[mock:many-tools,5,100]");
  // Each time for as many more.
  for (const name of ["file-3.txt", "file-5.txt"]) {
    await button(page, `Write ${name}`).waitFor();
    await button(page, "Allow").click();
  }
  await transcript(page).getByText("All files are written.").waitFor();
});

journey("conditions are offered by name, and count when they are applied", async ({ page }) => {
  await openMainThread(page);
  await send(page, "[mock:computer,online]");
  // The computer has to be known by its name before the conditions can offer it as a value.
  await transcript(page).getByText("Office is online").waitFor();
  await page.goto(address);
  await policies(page).getByRole("textbox").fill("terminal");
  await choosePolicy(page, "Terminal actions", "Block");

  await conditionsOf(page, "Terminal actions").click();
  // Applied without a condition, the form closes and the rule stays as it was.
  await button(page, "Apply").click();
  await button(page, "Apply").waitFor({ state: "detached" });
  await removeButton(page, "Terminal actions").waitFor();

  await conditionsOf(page, "Terminal actions").click();
  await button(page, "Add condition").click();
  await button(page, "Field").click();
  await page.getByRole("option", { name: "Computer" }).click();
  const office = page.getByRole("option", { name: "Office" });
  await button(page, "Value").click();
  // A press beside the open list closes that alone, once it can be used.
  await office.click({ trial: true });
  await page.mouse.click(5, 5);
  // Pressing this button again works only if the form has outlived the press beside the list.
  await button(page, "Value").click();
  await office.click();
  // No search behind the conditions takes it, and the rule with them out of sight.
  await page.keyboard.press("x");
  await button(page, "Apply").click();
  await conditionsOf(page, "Terminal").getByText("Computer is Office").waitFor();
});
