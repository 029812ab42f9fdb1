/*
 * Talks to support from the page and from the desktop program, with the service playing the
 * support team through its development routes. The messenger stands in a frame of its own, so a
 * good part of the work is about the keyboard: who has it when the messenger opens, closes or gets
 * an answer. Conversations follow the user to another device but not to the next user of the same
 * page. Where the messenger can't load, the form for a report takes its place.
 */
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { DesktopKeyboard } from "../../helpers/desktop-keyboard.ts";
import { messenger, messengerFrame } from "../../helpers/page/messenger.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { accountButton, chooseInAccountMenu } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { editorOf, emptyThread, messageBox } from "../../helpers/page/thread-pane.ts";
import { openAddresses } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

const reportForm = (page: Page) => page.getByRole("dialog", { name: "Feedback and help" });

/**
 * Returns once the writing field has the focus, so that a caller can type straight away.
 */
async function openMessenger(page: Page) {
  await chooseInAccountMenu(page, "Support");
  await writingField(await panelsOf(page)).waitFor();
}

/** The messenger's, while it has the keyboard. */
const writingField = (page: Page) =>
  messenger(page).getByRole("textbox").and(messenger(page).locator(":focus"));

journey(
  "support answers in a messenger beside the page, and the next user sees none of it",
  async ({ page, otherPage, expect }) => {
    const { url, email } = await signIn(page);
    // Collects the ids of new conversations from the service's answers, as the page doesn't show
    // them. The listener has to be there before the first message is sent.
    const answers: string[] = [];
    page.on("response", async (answer) => {
      if (answer.request().method() !== "POST" || !answer.url().endsWith("/conversations")) return;
      answers.push((await answer.json()).id);
    });
    await openMessenger(page);
    await page.keyboard.type("Where are my files?");
    await page.keyboard.press("Enter");
    await messenger(page).getByRole("button", { name: "All conversations" }).waitFor();
    await writingField(page).waitFor();
    await signIn(otherPage, { email });
    await openMessenger(otherPage);
    // The row is named after the latest message. Focused under the question, it has to keep the
    // focus when the answer renames it, which shows that the row has stayed the same.
    await messenger(otherPage).getByRole("button", { name: "Where are my files?" }).focus();

    const answer = { conversationId: String(answers[0]), text: "In the drive." };
    await ask(url, "POST /dev/support", answer);
    const startedAt = Date.now();
    await messenger(page).getByText("In the drive.").waitFor();
    // Counted from when the service has taken the answer; it has to appear within two seconds.
    expect(Date.now() - startedAt).toBeLessThan(2000);
    await messenger(otherPage)
      .getByRole("button", { name: "In the drive." })
      .and(messenger(otherPage).locator(":focus"))
      .waitFor();

    // Within the panel's box, and beside what the messenger fills of it.
    const frame = await messengerFrame(page).boundingBox();
    const shown = await messenger(page).boundingBox();
    if (!frame || !shown) throw new Error("There is no messenger");
    // Halfway between the two left edges: with the frame at 800 and the messenger at 840, the
    // press lands at 820. That strip belongs to the frame's box but shows the page, which has to
    // get the press.
    await page.mouse.click((frame.x + shown.x) / 2, shown.y + 50);
    const focused = page.locator(":focus");
    await page.getByRole("log").and(focused).waitFor();

    // As if the messenger had said so.
    await page.evaluate(() => postMessage({ type: "tovane-support-hidden" }));
    // Still there to be written in, so the page has not taken its own message for one from the
    // messenger.
    await messenger(page).getByRole("textbox").fill("Half a");
    await messenger(page).getByRole("button", { name: "Close" }).click();
    await messengerFrame(page).waitFor({ state: "detached" });
    await page.getByRole("log").and(focused).waitFor();
    await openMessenger(page);
    await accountButton(page).focus();
    // By Tab alone the keyboard gets from the page into the frame.
    await page.keyboard.press("Tab");
    await page.keyboard.press("Tab");
    await messenger(page)
      .getByRole("button", { name: "Send" })
      .and(messenger(page).locator(":focus"))
      .waitFor();
    await messenger(page).getByRole("button", { name: "In the drive." }).click();
    // The words that were not sent are kept with their conversation, even though the messenger was
    // closed in between.
    expect(await writingField(page).inputValue()).toBe("Half a");

    await chooseInAccountMenu(page, "Log out");
    // From the dialog itself back to its last button.
    await page.getByRole("dialog", { name: "Log out" }).and(focused).press("Shift+Tab");
    await page.keyboard.press("Enter");
    await messengerFrame(page).waitFor({ state: "detached" });
    // No email is given this time, so another user signs in on the same page.
    await signIn(page);
    await openMessenger(page);
    await messenger(page).getByText("How can we help?").waitFor();
    // The greeting is waited for first; an empty messenger would also have no such button.
    expect(await messenger(page).getByRole("button", { name: "In the drive." }).count()).toBe(0);
  },
);

journey(
  "in the desktop program a link of the support team opens in a tab",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await openMessenger(page);
    const panels = await panelsOf(page);
    const field = messenger(panels).getByRole("textbox");
    // Fills in the beginning of the address, and real keys of the program add the rest, which
    // shows that they reach the frame.
    await field.fill("https://help.example/");
    const keyboard = await DesktopKeyboard.of(desktop);
    await keyboard.type("files");
    await keyboard.press("Enter");
    keyboard.close();
    await messenger(panels).getByRole("link").click();
    // The whole list is compared, so the link has to open one tab and not a second one beside it.
    await expect.poll(() => openAddresses(page)).toEqual(["https://help.example/files"]);
    await messenger(panels).getByRole("button", { name: "Close" }).click();
    await messengerFrame(panels).waitFor({ state: "detached" });
  },
);

journey("a report goes on as a conversation in the messenger", async ({ page }) => {
  await signIn(page);
  await emptyThread(page).waitFor();
  await page.keyboard.press("Control+Shift+?");
  await editorOf(reportForm(page).getByRole("textbox")).fill("It is broken");
  await page.keyboard.press("Enter");
  await reportForm(page).waitFor({ state: "detached" });
  // The words are looked for in a paragraph of the messenger, where the report now stands as a
  // message.
  await messenger(page).getByRole("paragraph").getByText("It is broken").waitFor();
  // Nobody has asked for it just now.
  await messageBox(page).and(page.locator(":focus")).waitFor();
});

journey(
  "without a token or a script for the messenger, the form for a report opens",
  async ({ page, ownService: { url }, expect }) => {
    // Has the service answer a path with an error. Such faults are set on a service that this
    // journey has to itself, so that other journeys don't meet them.
    const fail = (path: string, times?: number) =>
      ask(url, "POST /dev/faults", { method: "GET", path, status: 500, times });
    await signIn(page, { url });
    await fail("/support/messenger-jwt", 1);
    await chooseInAccountMenu(page, "Support");
    await reportForm(page).waitFor();
    // Without a token there is no frame at all when the form opens.
    expect(await messengerFrame(page).count()).toBe(0);
    await page.keyboard.press("Escape");
    await reportForm(page).waitFor({ state: "detached" });

    await fail("/widget/*");
    await chooseInAccountMenu(page, "Support");
    // Here the token is given and the script fails, so the frame does appear at first. It has to
    // be gone again once the form is open.
    await messengerFrame(page).waitFor({ state: "attached" });
    // Exactly one form: the failure must not open a second one on top.
    await expect.poll(() => reportForm(page).count()).toBe(1);
    expect(await messengerFrame(page).count()).toBe(0);
  },
);
