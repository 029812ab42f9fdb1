/*
 * Drives the find bar of a thread in the browser and checks its count, its active mark and where
 * that mark is scrolled to. The first journey writes a long mock history and reloads it, so that
 * the older match has to be brought back, then edits a message away and looks inside a hidden
 * thought. The second cuts off the server's search and counts in a reply that is still running.
 * The steps build on each other, as every count depends on the replies sent before it.
 */
import type { Page } from "playwright-core";
import {
  button,
  editBox,
  editMessage,
  openMainThread,
  send,
  transcript,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const field = (page: Page) => page.getByRole("textbox", { name: "Find in page" });
const count = (page: Page) => page.getByRole("search").getByRole("status").textContent();
const activeMark = (page: Page) => transcript(page).locator("[data-find-active=true]");

/** Escaped, so that the questions do not hold the words themselves. */
const say = (page: Page, ...steps: object[]) =>
  send(page, `/play ${JSON.stringify(steps).replaceAll("_", "\\u005f")}`);

/**
 * Distance in pixels between the middle of the active mark and that of the transcript. With a mark
 * at y 290, 20 high, and a view at y 100, 400 high, both middles are at 300 and the result is 0. A
 * missing box gives infinity, so a poll for a small distance goes on trying instead of throwing.
 */
async function offCentre(page: Page) {
  const [mark, view] = [await activeMark(page).boundingBox(), await transcript(page).boundingBox()];
  if (!mark || !view) return Number.POSITIVE_INFINITY;
  return Math.abs(mark.y + mark.height / 2 - view.y - view.height / 2);
}

journey(
  "find reaches unloaded and folded history, and forgets what an edit removes",
  async ({ page, expect }) => {
    await openMainThread(page);
    const reply = async (sent: Promise<void>, text: string) => {
      await sent;
      await transcript(page).getByText(text, { exact: true }).waitFor();
      await waitForSavedReply(page);
    };
    await reply(send(page, "[mock:history,10]"), "answer 10");
    await reply(
      say(page, { thinking: "a hidden_thought" }, { text: "old **snake_case**" }),
      "snake_case",
    );
    await reply(send(page, "[mock:history,60]"), "answer 60");
    await reply(say(page, { text: "latest **snake_case**" }), "snake_case");
    await page.reload();
    await transcript(page).getByText("latest snake_case").waitFor();

    await page.keyboard.press("Control+f");
    // Asking for the focused field shows that the shortcut alone put the cursor there. The odd
    // capitals show that case does not matter.
    await field(page).and(page.locator(":focus")).fill("SNAKE_case");
    await expect.poll(() => count(page)).toBe("1 of 2");
    // The count starts at the latest reply, so Enter moves to the old one, far above. Next then
    // wraps round from the second match to the first.
    await field(page).press("Enter");
    await transcript(page).getByText("old snake_case").locator("[data-find-active=true]").waitFor();
    await expect.poll(() => offCentre(page)).toBeLessThan(30);
    await button(page, "Next (Enter)").click();
    await expect.poll(() => count(page)).toBe("1 of 2");

    // The edit replaces this question and its answer, so of the two matches only the old one is
    // left.
    await editMessage(page, "latest");
    await editBox(page).fill("[mock:text-only,3]");
    await editBox(page).press("Enter");
    await expect.poll(() => count(page)).toBe("1 of 1");
    await waitForSavedReply(page);

    await page.reload();
    await transcript(page).getByText("answer 60").waitFor();
    await page.keyboard.press("Control+f");
    await field(page).fill("hidden_thought");
    // Hidden thoughts count only after the button below has been pressed.
    await expect.poll(() => count(page)).toBe("No results");
    await button(page, "Search tool & thinking content").click();
    await expect.poll(() => offCentre(page)).toBeLessThan(30);

    await field(page).press("Escape");
    await field(page).waitFor({ state: "detached" });
    // This count does not wait, which is why the field has to be gone first.
    expect(await activeMark(page).count()).toBe(0);
  },
);

journey("find goes by what is loaded, as its rows show it", async ({ page, expect }) => {
  await openMainThread(page);
  await send(page, "[mock:multi-tool]");
  await waitForSavedReply(page, 2);
  await page.keyboard.press("Control+f");
  // The name of the tool that wrote the files.
  await field(page).fill("fs");
  await expect.poll(() => count(page)).toBe("No results");

  // With these requests failing, matches can only come from what the page has loaded. The long
  // wait in the reply below keeps it unfinished while find runs.
  await page.route("**/threads/*/search?*", (route) => route.abort());
  await say(
    page,
    { tool: "fs", input: { action: "write", path: "new_words.txt", content: "" }, ms: 0 },
    { text: "some **new_words** so far" },
    { wait: 60_000 },
  );
  // The work is folded, so only the model tells how far it is.
  await page.waitForFunction(() => {
    // The segments are compared as JSON text, so their shape does not matter here. Before there is
    // a live message the empty list simply does not match.
    const reply = window.__TOVANE_RUNTIME__?.panes.chat.tab?.content?.view.liveMessage;
    return JSON.stringify(reply?.segments ?? []).includes("so far");
  });
  await field(page).fill("new_words");
  await expect.poll(() => count(page)).toBe("1 of 2");
  await activeMark(page).waitFor();
  await page.keyboard.press("Control+g");
  await expect.poll(() => count(page)).toBe("2 of 2");
});
