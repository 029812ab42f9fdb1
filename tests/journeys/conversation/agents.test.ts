/*
 * Follows an agent from its making to its deletion, by hand in two browsers and from a description
 * with the assistant's help. In the first journey both browsers have the agent's thread open, so a
 * message, and later the deletion, must reach a thread that is on screen. In the second the
 * assistant's reply and the list of agents both have to name the newcomer.
 */
import type { Page } from "playwright-core";
import { chatRow, chooseInChatMenu, sidebar } from "../../helpers/page/sidebar.ts";
import {
  button,
  openMainThread,
  play,
  shownThread,
  transcript,
} from "../../helpers/page/thread-pane.ts";
import { journey, threadJourney } from "../journey.ts";

const editor = (page: Page) => page.getByRole("dialog", { name: "New agent" });
/**
 * Matches a field of the editor only while it has the focus, so each use also checks where the
 * keyboard is.
 */
const focusedField = (page: Page, label: string) =>
  editor(page).getByLabel(label).and(page.locator(":focus"));

/**
 * Ends with the press on "Save" and doesn't wait for the outcome, because one caller expects
 * success and the other a refusal.
 */
async function createByHand(page: Page, name: string) {
  await sidebar(page).getByRole("button", { name: "Create" }).click();
  await page.getByRole("menuitem", { name: "New agent" }).click();
  await focusedField(page, "Describe your agent").waitFor();
  await button(page, "Set up manually").click();
  await focusedField(page, "Name").fill(name);
  await editor(page).getByLabel("Description").fill("Counts things");
  await button(page, "Save").click();
}

journey(
  "a teammate made by hand is the same in two browsers, until it is deleted",
  async ({ expect, page, otherPage }) => {
    await openMainThread(page, otherPage);
    await createByHand(page, " Ada  Byron ");
    await chatRow(otherPage, "Ada Byron").waitFor();
    for (const open of [otherPage, page]) {
      await chatRow(open, "Ada Byron").click();
      await shownThread(open, "Ada Byron").waitFor();
    }
    await play(otherPage, { text: "At your service" });
    await transcript(page).getByText("At your service", { exact: true }).waitFor();

    // The first name was typed as " Ada  Byron ", yet "ada byron" is refused as the same: neither
    // capitals nor extra blanks make a name new.
    await createByHand(page, "ada byron");
    await editor(page).getByText("An agent with this name already exists in this space.").waitFor();
    await button(page, "Back").click();
    await button(page, "Set up manually").click();
    // Going back to the description and forth again must not empty the form.
    expect(await focusedField(page, "Name").inputValue()).toBe("ada byron");
    await page.keyboard.press("Escape");

    await chooseInChatMenu(otherPage, "Ada Byron", "Delete");
    const question = otherPage.getByRole("dialog", { name: 'Delete "Ada Byron"?' });
    // The deletion is confirmed by typing the agent's name as it is shown, without the extra
    // blanks it was made with.
    await question.getByRole("textbox").fill("Ada Byron");
    await question.getByRole("button", { name: "Delete agent" }).click();
    for (const open of [otherPage, page]) {
      // Both browsers fall back to the assistant's thread, also the one that didn't ask for the
      // deletion.
      await shownThread(open, "Tovane").waitFor();
      await chatRow(open, "Ada Byron").waitFor({ state: "detached" });
    }
  },
);

threadJourney("the assistant makes a teammate from a description", async ({ expect, page }) => {
  await sidebar(page).getByRole("button", { name: "Home", exact: true }).click();
  const agents = page.getByRole("region", { name: "Your agents" });
  // The assistant's profile takes the place of its conversation.
  await agents.getByRole("button", { name: /^Tovane/ }).click();
  await agents.getByRole("button", { name: /^New agent/ }).click();
  // Two blanks are no description, so there is nothing to continue with.
  await focusedField(page, "Describe your agent").fill("  ");
  expect(await button(page, "Continue").isDisabled()).toBe(true);
  // Puts the whole text in at once, without single key presses, behind the blanks in the field
  // that still has the focus.
  await page.keyboard.insertText("Invoice helper Max checks our bills");
  await button(page, "Continue").click();
  await transcript(page).getByText("Invoice helper Max has joined the team.").waitFor();
  await agents.getByText("Invoice helper Max", { exact: true }).waitFor();
  expect(await editor(page).count()).toBe(0);
});
