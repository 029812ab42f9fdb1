/*
 * Follows the marks that an agent's changes leave in an open file, first in code and then in a
 * document shown in two windows. A scripted message makes the files, a second one edits them, and
 * the marks are read from the page and compared with fixed texts. The user's own typing comes in
 * between and must not be marked as the agent's. At the end the changes are kept or undone from
 * the thread, after the reply has been saved.
 */
import type { Page } from "playwright-core";
import { openSignedIn } from "../../helpers/page/sign-in.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { button, openMainThread, send, waitForSavedReply } from "../../helpers/page/thread-pane.ts";
import { journey, threadJourney } from "../journey.ts";

/**
 * More than one tab can count as not hidden, and the last of them is taken as the file in view.
 */
const shownFile = (page: Page) => page.locator('[data-tab-content][aria-hidden="false"]').last();

/** The lines that the shown file has got, and those that it has lost. */
async function marksIn(page: Page) {
  const texts = (className: string) => shownFile(page).locator(className).allTextContents();
  return {
    added: await texts(".cm-diff-added-line"),
    removed: await texts(".cm-diff-removed-line"),
  };
}

threadJourney(
  "what the agent has changed in code is marked until it is kept or undone",
  async ({ page, expect }) => {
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
    await send(page, "[mock:files]");
    await page.getByRole("log").getByRole("link", { name: "guide.ts" }).click();
    await tabNamed(page, "guide.ts").waitFor();
    await send(page, "[mock:edits]");
    await expect.poll(() => marksIn(page)).toEqual(marks);

    await line("Fern").click();
    await page.keyboard.press("End");
    await page.keyboard.type(" // tall");
    // Text typed into a line that the agent added becomes part of that marked line, so the
    // expected text grows with it.
    marks.added[0] += " // tall";
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("End");
    // This goes to the end of the next line, which the agent did not add. It must stay without a
    // mark.
    await page.keyboard.type(" // yes");
    await line("]; // yes").waitFor();
    await page.keyboard.press("Home");
    // The line break pushes the lines below down by one. The marks have to move with their lines,
    // and the new text must get none.
    await page.keyboard.press("Enter");
    await page.keyboard.type("// above");
    expect(await marksIn(page)).toEqual(marks);
    await page.keyboard.press("ControlOrMeta+s");

    await line("Fern").hover();
    await shownFile(page).getByRole("button", { name: "Tovane" }).click();
    await waitForSavedReply(page);
    await button(page, "Changed 2 files").click();
    const decide = (name: string) =>
      page.getByRole("group", { name: "guide.ts" }).getByRole("button", { name }).click();
    await decide("Keep");
    await expect.poll(() => marksIn(page)).toEqual({ added: [], removed: [] });
    // Typing still has to work once the marks are gone. "yes" also stands in the comment typed
    // earlier, so the wait below takes the first match.
    await line("Fern").click();
    await page.keyboard.type("yes");
    await line("yes").first().waitFor();
  },
);

journey(
  "documents in all windows mark what the agent has changed, and go back with an undo",
  async ({ context, page, expect }) => {
    const link = () => page.getByRole("log").getByRole("link", { name: "guide.md" });
    const blocks = (window: Page) =>
      shownFile(window).locator("[class*=editor-diff-block]").allTextContents();
    const added = "Take your time: the light changes every hour.";
    // The first block may hold more text than the words given here, while the second has to match
    // as a whole.
    const marked = [
      expect.stringContaining("Start with a slow walk"),
      "An eraser, for second thoughts",
    ];
    await openMainThread(page);
    await send(page, "[mock:files]");
    await link().click();
    await shownFile(page).getByText("Start with a walk").waitFor();
    const address = await link().getAttribute("href");
    const other = await context.newPage();
    await openSignedIn(other);
    // The function runs inside the other window and cannot see the variables of the test, so the
    // address is handed over as an argument.
    await other.evaluate(
      (url) => window.__TOVANE_RUNTIME__?.panes.navigation.smartOpenUrl(url ?? ""),
      address,
    );

    await send(page, "[mock:edits]");
    for (const window of [page, other])
      await expect.poll(() => blocks(window)).toEqual([...marked, added]);

    // Three clicks select the whole paragraph, so Backspace takes out all that the agent had added
    // there. Its mark must go, and the two others stay.
    await shownFile(page).getByText(added).click({ clickCount: 3 });
    await page.keyboard.press("Backspace");
    await page.keyboard.press("ControlOrMeta+s");
    await expect.poll(() => blocks(other)).toEqual(marked);
    await other.reload();
    // The window has lost its memory in the reload, so the marks must be found again from what is
    // stored.
    await expect.poll(() => blocks(other)).toEqual(marked);

    await waitForSavedReply(page);
    await button(page, "Changed 2 files").click();
    const row = page.getByRole("group", { name: "guide.md" });
    await row.getByRole("button", { name: "Undo" }).click();
    // The user has saved an edit since the agent's change, and the undo goes on only after this
    // second answer.
    await button(page, "Undo anyway").click();
    for (const window of [page, other]) {
      await shownFile(window).getByText("Start with a walk").waitFor();
      await expect.poll(() => blocks(window)).toEqual([]);
    }
  },
);
