/*
 * Follows the marks that an agent's edits leave in an open code file, from their appearance to the
 * moment they are kept. The file is opened before the edits are asked for, so the marks have to
 * appear in a running editor. marksIn reads them as two lists of lines, which are compared before
 * the user types, after it, and after Keep.
 */
import type { Page } from "playwright-core";
import { journey } from "./journey.ts";
import { tabNamed } from "./tab-strip.ts";
import { button, openMainThread, patiently, send, waitForSavedReply } from "./thread-pane.ts";

const shownFile = (page: Page) => page.locator('[data-tab-content][aria-hidden="false"]').last();

/** The lines that the shown file has got, and those that it has lost. */
async function marksIn(page: Page) {
  const texts = (className: string) => shownFile(page).locator(className).allTextContents();
  return {
    added: await texts(".cm-diff-added-line"),
    removed: await texts(".cm-diff-removed-line"),
  };
}

journey(
  "what the agent has changed in code is marked until it is kept or undone",
  async ({ page, expect }) => {
    // One line is new, one is replaced and so stands in both lists, and one is only removed.
    const marks = {
      added: [
        '  { name: "Fern", height: 0.5 },',
        "  return list.toSorted((a, b) => b.height - a.height);",
      ],
      removed: [
        "  return list.sort((a, b) => b.height - a.height);",
        "  // Nobody has asked for feet so far.",
      ],
    };
    const line = (text: string) => shownFile(page).locator(".cm-line", { hasText: text });
    await openMainThread(page);
    await send(page, "[mock:files]");
    await page.getByRole("log").getByRole("link", { name: "guide.ts" }).click();
    await tabNamed(page, "guide.ts").waitFor();
    await send(page, "[mock:edits]");
    await expect.poll(() => marksIn(page), patiently).toEqual(marks);

    // The marked line takes no typing yet: "no" must not turn up in it, while the line below
    // accepts its addition.
    await line("Fern").click();
    await page.keyboard.type("no");
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("End");
    await page.keyboard.type(" // yes");
    await line("]; // yes").waitFor();
    // Pushes down the line right under a marked one. The user's own lines must not be counted
    // among the agent's.
    await page.keyboard.press("Home");
    await page.keyboard.press("Enter");
    await page.keyboard.type("// above");
    expect(await marksIn(page)).toEqual(marks);
    await page.keyboard.press("ControlOrMeta+s");

    await line("Fern").hover();
    await shownFile(page).getByRole("button", { name: "Tovane" }).click();
    await waitForSavedReply(page);
    await button(page, "Changed 2 files").click();
    // The reply changed two files, so the button is sought within the group of this one.
    const decide = (name: string) =>
      page.getByRole("group", { name: "guide.ts" }).getByRole("button", { name }).click();
    await decide("Keep");
    await expect.poll(() => marksIn(page), patiently).toEqual({ added: [], removed: [] });
    // Once kept, the line is ordinary text and can be typed in.
    await line("Fern").click();
    await page.keyboard.type("yes");
    await line("yes").first().waitFor();
  },
);
