import type { Locator, Page } from "playwright-core";
import { signIn } from "./sign-in.ts";

/** The header of the chat column, while it names this. */
export const shownThread = (page: Page, title: string) =>
  page.locator("[data-chat-pane-header]", { hasText: title });
/** The threads that were shown before are still in the document, hidden. */
export const shownPane = (page: Page) =>
  page.locator("[data-chat-pane] [data-tab-id][aria-hidden=false]");
export const emptyThread = (page: Page) => shownPane(page).locator("[data-empty-conversation]");
export const transcript = (page: Page) => page.getByRole("log");
export const messageBox = (page: Page) =>
  page.getByRole("textbox", { name: "Message", exact: true });
export const editBox = (page: Page) => page.getByRole("textbox", { name: "Edit message" });
export const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
/** The button of the composer; the question that is being answered has one too. */
export const stopButton = (page: Page) => button(page, "Stop generating").last();

/** Right after it has come the button takes no press, which may be the second one on "Send". */
export async function pressStop(page: Page) {
  await stopButton(page).waitFor();
  await page.waitForTimeout(1100);
  await stopButton(page).click();
}

/** Signs in and waits for the main thread; further pages show the same one on other devices. */
export async function openMainThread(page: Page, ...otherPages: Page[]) {
  const account = await signIn(page);
  await emptyThread(page).waitFor();
  for (const other of otherPages) {
    await signIn(other, { email: account.email });
    await emptyThread(other).waitFor();
  }
  return account;
}

export async function send(page: Page, text: string) {
  await messageBox(page).fill(text);
  await messageBox(page).press("Enter");
}

/** Opens the edit of the sent message that holds this text. */
export async function editMessage(page: Page, text: string) {
  await shownPane(page).locator("[data-row=user] [data-segment=text]", { hasText: text }).click();
}

/** Has the agent play these steps. */
export function play(page: Page, ...steps: object[]) {
  return send(page, `/play ${JSON.stringify(steps)}`);
}

/** The field of a box once its editor has come; before that a text area takes the keys. */
export const editorOf = (box: Locator) => box.and(box.page().locator("[contenteditable]"));

/** What a box shows, with each chip as its label. */
export async function textIn(box: Locator): Promise<string> {
  await editorOf(box).waitFor();
  return (await box.locator("p").allTextContents()).join("\n");
}

/** The text of each message that is drawn, without thoughts and calls. */
export function shownTexts(page: Page): Promise<string[]> {
  return shownPane(page)
    .locator("[data-row]")
    .evaluateAll((rows) =>
      [...new Set(rows.map(({ dataset }) => dataset.rowOf))].map((messageId) =>
        rows
          .filter(({ dataset }) => dataset.rowOf === messageId)
          .flatMap((row) => [...row.querySelectorAll("[data-segment=text]")])
          .map((text) => text.textContent)
          .join(" "),
      ),
    );
}

/** "Worked for …" or "Working for …" of the last reply that has it. */
export const turnHeader = (page: Page) =>
  transcript(page)
    .getByRole("button", { name: /^Work(ed|ing)/ })
    .last();

/** Opens the work of the last reply and its runs by hand, so that they stay open whatever follows. */
export async function openActivity(page: Page) {
  const open = async (header: Locator) => {
    if ((await header.getAttribute("aria-expanded")) === "true") await header.click();
    await header.click();
  };
  await open(turnHeader(page));
  const runs = page.getByTestId(/^thread-activity-run-/).getByRole("button");
  for (const run of await runs.all()) await open(run);
}

/** Waits until the thread ends in a saved reply, and has so many messages if that is given. */
export async function waitForSavedReply(page: Page, messageCount?: number) {
  await page.waitForFunction((count) => {
    const thread = window.__TOVANE_RUNTIME__?.panes.chat.tab?.content;
    if (!thread || thread.view.activeTurn || thread.display.turnStatus.isGenerating) return false;
    const { messages } = thread.view;
    const last = messages.findLast(({ role }) => role !== "system");
    return last?.turn_outcome && messages.length === (count ?? messages.length);
  }, messageCount);
}

/** "1 2 3 …", as the agent counts. */
export function counted(last: number): string {
  return Array.from({ length: last }, (_, index) => index + 1).join(" ");
}
