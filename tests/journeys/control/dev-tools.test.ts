/*
 * Goes through the developers' menu: diagnostics of a thread, previews of notices and of the error
 * screen, clearing the local data, and calls to the daemon of a device. One helper opens the menu
 * and unfolds its groups, and it runs again whenever a dialog or a press has closed the menu. Two
 * others prepare the page for a copy without the clipboard, and have to run before the button is
 * pressed. The journey about local data works with two tabs of one context, which share their
 * storage.
 */
import type { Page } from "playwright-core";
import { panelsOf } from "../../helpers/page/panels.ts";
import { sidebar } from "../../helpers/page/sidebar.ts";
import { openSignedIn } from "../../helpers/page/sign-in.ts";
import {
  button,
  messageBox,
  openMainThread,
  play,
  send,
  shownPane,
  transcript,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/**
 * Unfolds the groups in the order given. The summary of a group inside another can't be pressed
 * until the outer one is open, so the outer title comes first.
 */
async function openGroups(page: Page, ...titles: string[]) {
  await sidebar(page).getByRole("button", { name: "Developers' menu" }).click();
  const panels = await panelsOf(page);
  for (const title of titles) await panels.locator("summary", { hasText: title }).click();
}

/** As on a page without a secure connection. */
const refuseClipboard = (page: Page) =>
  page.evaluate(() => {
    // Replaces the method in this document alone; a reload brings the browser's own back.
    navigator.clipboard.writeText = () => Promise.reject(new Error("Refused"));
  });

/** The text that is selected when the page copies. */
const nextCopy = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<string>((resolve) => {
        // Reads the selection while the event runs, since the page may clear it right afterwards.
        addEventListener("copy", () => resolve(String(getSelection())), { once: true });
      }),
  );

journey(
  "a developer reads the prompt of a thread, and tries what is seldom seen",
  async ({ page, expect }) => {
    await openMainThread(page);
    await openGroups(page, "Diagnostics");
    await page.getByRole("switch", { name: "Stream debug" }).click();
    await shownPane(page).getByText("Updates:").waitFor();
    await button(page, "System prompt").click();
    const prompt = page.getByRole("dialog", { name: "System prompt" });
    await prompt.getByText(/^You are \w+, an AI teammate/).waitFor();
    // One count of lines and one of characters, with commas in large numbers.
    expect(await prompt.getByText(/^[\d,]+ (lines|chars)$/).allTextContents()).toHaveLength(2);
    // The text has the keyboard, below all buttons.
    await page.keyboard.press("Tab");
    await prompt.getByRole("button", { name: "Close" }).and(page.locator(":focus")).press("Enter");

    await openGroups(page, "UI previews", "Notifications");
    await button(page, "Update toast (post)").click();
    await button(page, "What's new").click();
    const notes = page.getByRole("dialog", { name: "What's new" });
    await notes.getByRole("heading", { name: "New", exact: true }).waitFor();
    // The heading has been waited for, so the notes are there and the counts below can be read at
    // once.
    expect(await notes.getByRole("cell", { name: "0.8 s" }).count()).toBe(1);
    expect(await notes.getByRole("checkbox").count()).toBe(2);
    // Found as text, which means that the notes show this markup instead of making a button of it.
    const end = notes.getByText("<button onclick");
    const bottom = (await notes.boundingBox())?.height ?? 0;
    await page.keyboard.press("End");
    // The text may still be scrolling after the key, so its place is measured until it fits.
    await expect.poll(async () => (await end.boundingBox())?.y).toBeLessThan(bottom);
    await refuseClipboard(page);
    // Not awaited here: the promise settles with the press that follows, and waiting for it now
    // would block that press.
    const copied = nextCopy(page);
    await notes.getByRole("button", { name: "Copy code" }).click();
    // With the clipboard refused, the page has to select the code and copy the selection, which is
    // what fires the event.
    expect(await copied).toMatch(/^const answer = /);
    await notes.getByRole("button", { name: "Done" }).click();

    await openGroups(page, "UI previews");
    await button(page, "Error screen").click();
    await page.getByText("A developer has asked for this error", { exact: true }).waitFor();
  },
);

journey("clearing the local data loses no word", async ({ context, page, expect }) => {
  await openMainThread(page);
  await play(page, { text: "Saved." });
  await waitForSavedReply(page, 2);
  const other = await context.newPage();
  await openSignedIn(other);

  // Its code comes with the first press.
  await openGroups(page, "Data");
  await page.keyboard.press("Escape");
  // From here on a message can't reach the service, so the one sent next exists in this browser
  // alone.
  await context.setOffline(true);
  await send(page, '/play [{"text":"Later."}]');
  // A press right after the menu has closed counts as the one that closed it.
  await page.waitForTimeout(400);
  await openGroups(page, "Data");
  await page.getByRole("button", { name: "Clear local data" }).click();
  // Instead of clearing, the page names what is not uploaded yet. Going on here would lose the
  // message.
  await page.getByRole("button", { name: /not uploaded yet$/ }).waitFor();

  await context.setOffline(false);
  // An answer shows that the service has the message, so clearing may now go through.
  await transcript(page).getByText("Later.").waitFor();
  await messageBox(other).fill("A draft");
  // Both waits begin before the press. A tab that reloads quickly would otherwise be gone before
  // anyone listens.
  const reloads = [page, other].map((each) => each.waitForEvent("framenavigated"));
  await page.getByRole("button", { name: "Clear local data" }).click();
  await Promise.all(reloads);
  for (const each of [page, other]) {
    await transcript(each).getByText("Later.", { exact: true }).waitFor();
    await transcript(each).getByText("Saved.", { exact: true }).waitFor();
    // The draft was written in one tab and has to come back in both, though the local data was
    // cleared.
    await expect.poll(() => messageBox(each).textContent()).toBe("A draft");
  }
});

journey(
  "in the desktop program a developer has the daemon of the device answer",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await openGroups(page, "Diagnostics");
    const program = await panelsOf(page);
    await button(program, "Computer connected").click();
    // Takes a failed answer as well, so that a ✗ shows up in the comparison instead of as a log
    // that can't be found.
    const log = program.locator("pre", { hasText: /^[✓✗]/ });
    // Each pattern begins with the name of the call. The answer to the one before therefore can't
    // pass for the next while the log still shows it.
    for (const [name, answer] of [
      ["Exec echo", /^✓ process\.exec\n.*ok/s],
      ["List /", /^✓ fs\.list\n/],
      ["Terminals", /^✓ terminal\.list\n/],
    ] as const) {
      await button(program, name).click();
      await expect.poll(() => log.textContent()).toMatch(answer);
    }
    await button(program, "Reconnect").click();
    await button(program, "Computer connected").waitFor();
  },
);
