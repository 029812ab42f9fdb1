/*
 * Checks how replies are drawn in the transcript: how steps fold, what broken results do, how an
 * open thought scrolls, and whether rows fit the column. Three of the tests hand play the steps of
 * a reply, as texts, thoughts or tool calls, and the last asks for a showcase. Rows are counted
 * and measured by their data-segment attribute, and folded ones must be opened first, because what
 * is closed is not in the document.
 */
import type { Page } from "playwright-core";
import {
  button,
  openActivity,
  openMainThread,
  play,
  pressStop,
  send,
  transcript,
  turnHeader,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey, threadJourney } from "../journey.ts";

const segments = (page: Page) => transcript(page).locator("[data-segment]");
const calls = (page: Page) => transcript(page).locator("[data-segment=tool_call]");

/** Opens every container and body that is drawn. The topmost comes last, so the view stays with it. */
async function openEverything(page: Page) {
  const closed = transcript(page).locator("[role=button][aria-expanded=false]");
  // Opening a container can bring up closed rows inside it, so the search is repeated until none
  // is left. The locator looks anew each time, and a row drops out of it once aria-expanded is no
  // longer false.
  while ((await closed.count()) > 0) {
    await closed.evaluateAll((rows: HTMLElement[]) => {
      for (const row of rows.toReversed()) row.click();
    });
  }
}

threadJourney(
  "the work of a reply folds under one line, which opens to its steps",
  async ({ page, expect }) => {
    // Into what is above the view, the answer sinks as the work folds.
    await play(page, { text: "line\n\n".repeat(20), ms: 0 });
    // The number grows by two with each play, to 4 and 6, so a later wait can't be met by an
    // earlier reply.
    await waitForSavedReply(page, 2);
    const reads = ["a.md", "b.md"].map((path) => ({ tool: "fs", input: { action: "read", path } }));
    const run = {
      tool: "terminal",
      input: { action: "run", command: "ls -la" },
      result: "total 4",
    };
    await play(page, ...reads, run, { text: "Done." });
    await waitForSavedReply(page, 4);
    expect(await turnHeader(page).innerText()).toMatch(/^Worked for \d/);
    // Three calls were made between the prompt and the answer, yet these two are neighbours at the
    // end: the folded steps are not drawn at all.
    expect((await segments(page).allInnerTexts()).slice(-2)).toEqual([
      expect.stringContaining("/play"),
      "Done.",
    ]);

    // Three levels open in turn: the turn, its group of steps, and the single call with its
    // output. Enter and click are both used, so that both ways of opening are covered.
    await turnHeader(page).click();
    await button(page, "Read 2 files, ran ls").press("Enter");
    await button(page, "Ran ls").click();
    await transcript(page).getByText("total 4", { exact: true }).waitFor();

    // One line taken out and one put in make up the "+1 −1" of the label below.
    const hunks = [{ removedText: "old\n", insertText: "new\n" }];
    const write = { tool: "fs", input: { action: "write", path: "a.txt", content: "new\n" } };
    await play(
      page,
      { thinking: "Hm." },
      { ...write, fileEdit: { id: "e", editType: "fast-apply", hunks } },
    );
    await waitForSavedReply(page, 6);
    await button(page, "Thought, wrote a.txt +1 −1").waitFor();

    // The last call is given a minute, which keeps the turn at "Working for" until the test stops
    // it.
    await play(page, ...reads, { ...run, ms: 60_000 });
    await turnHeader(page)
      .getByText(/^Working for \d+s$/)
      .waitFor();
    await pressStop(page);
  },
);

journey(
  "broken and hostile results run nothing, and leave the reply readable",
  async ({ page, expect }) => {
    await openMainThread(page);
    // Gathers each sign that something in the reply has run or loaded. The listeners are set
    // before play, as an alert or request during drawing would otherwise be missed.
    const alarms: string[] = [];
    page.on("dialog", (dialog) => alarms.push(dialog.message()));
    page.on("pageerror", ({ message }) => alarms.push(message));
    // An image with src=x would be asked for at an address ending in /x, and the picture of the ai
    // call at one ending in x.png.
    page.on(
      "request",
      (request) => /x\.png|\/x$/.test(request.url()) && alarms.push(request.url()),
    );
    const picture = { path: "../../x.png", fileType: "image", containerId: "main" };
    const words = "[x](javascript:alert(1)) <img src=x onerror=alert(2)>";
    // The steps differ in what is broken: a script address to embed, a number for a path, a list
    // for a query with JSON cut off in the middle, and a picture path that climbs out of its
    // folder. The closing text shows that the rest is still drawn.
    await play(
      page,
      { text: words },
      { tool: "demo", input: {}, meta: { embedUrl: "javascript:alert(3)" }, ms: 0 },
      { tool: "fs", input: { action: "read", path: 7 }, result: null, ms: 0 },
      {
        tool: "web_search",
        input: { query: [] },
        result: '{"results":[',
        meta: { citations: 3 },
        ms: 0,
      },
      { tool: "ai", input: {}, result: { files: [picture] }, ms: 0 },
      { text: "Still here." },
    );
    await waitForSavedReply(page);
    await openEverything(page);
    // The link has shrunk to its word and the image tag stands there as plain text. The click
    // would set off a script address if one were left.
    await transcript(page).getByText("x <img src=x onerror=alert(2)>", { exact: true }).click();
    await transcript(page).getByText("Preview unavailable").waitFor();
    await transcript(page).getByText("Still here.", { exact: true }).waitFor();
    expect(await calls(page).count()).toBe(4);
    expect(await transcript(page).locator("iframe, img, a[href^=javascript]").count()).toBe(0);
    // Looked at last, when all rows have been opened and the words clicked.
    expect(alarms).toEqual([]);
  },
);

threadJourney(
  "a thought stays closed, follows its text when opened, and closes at its end",
  async ({ page, expect }) => {
    const thinking = Array.from({ length: 1500 }, (_, index) => `w${index}`).join(" ");
    await play(page, { thinking, ms: 60_000 });
    const row = transcript(page).getByTestId("thinking-block");
    const title = row.getByRole("button");
    await title.getByText("Thinking").waitFor();
    expect(await title.getAttribute("aria-expanded")).toBe("false");

    await title.click();
    const body = row.getByTestId("activity-body");
    // Gives the scroll position and the furthest one possible; the body is at its end when the two
    // are equal.
    const place = () =>
      body.evaluate((box) => ({ top: box.scrollTop, end: box.scrollHeight - box.clientHeight }));
    // Nothing has scrolled the body yet, so a position above 10 means that it follows the growing
    // text by itself.
    await expect.poll(async () => (await place()).top).toBeGreaterThan(10);
    await body.evaluate((box) => box.scrollTo({ top: 5 }));
    const { end } = await place();
    // The text has to grow first, say from an end of 200 to more than 230. Without that, an
    // unmoved position would prove nothing.
    await expect.poll(async () => (await place()).end).toBeGreaterThan(end + 30);
    expect((await place()).top).toBe(5);

    await pressStop(page);
    await title.getByText("Thought").waitFor();
    // The body is taken out of the document when the thought ends, not just hidden.
    expect(await body.count()).toBe(0);
  },
);

journey(
  "every kind of row has a height and keeps to the column, in both themes",
  async ({ page, expect }) => {
    // So tall that all rows are drawn at once.
    await page.setViewportSize({ width: 1000, height: 16_000 });
    await openMainThread(page);
    await send(page, "[mock:showcase]");
    await waitForSavedReply(page);
    await openActivity(page);
    await openEverything(page);
    // The rows that opened above the clicked ones have pushed the first ones out.
    await transcript(page).evaluate((box) => box.scrollTo({ top: 0 }));
    const frame = transcript(page).getByTitle("App tool result");
    // The frame gets its height after loading, so it is polled before the rows are measured.
    await expect.poll(async () => (await frame.boundingBox())?.height).toBeGreaterThan(100);
    for (const text of [
      "Tool call",
      "Plan file missing",
      "Example at .org",
      "ZIP file",
      "The showcase is ready",
    ]) {
      await transcript(page).getByText(text, { exact: true }).first().waitFor();
    }

    const colours = new Set<string>();
    for (const mode of ["dark", "light"] as const) {
      await page.evaluate((chosen) => window.__TOVANE_RUNTIME__?.theme.setMode(chosen), mode);
      await page.locator(`html[data-theme=${mode}]`).waitFor();
      // Gives back the texts of the rows that don't fit, so that a failure names them instead of
      // only counting them.
      const misfits = await segments(page).evaluateAll((rows) =>
        rows
          .filter((row) => {
            const { height, width } = row.getBoundingClientRect();
            // scrollWidth is a whole number while the measured width may be a fraction: a row of
            // 640.6 can report 641 and still fit, hence the rounding up.
            return height === 0 || width > 800 || row.scrollWidth > Math.ceil(width);
          })
          .map((row) => row.textContent),
      );
      expect(misfits).toEqual([]);
      colours.add(
        await turnHeader(page)
          .getByText(/Worked/)
          .evaluate((title) => getComputedStyle(title).color),
      );
    }
    // Two different colours prove that the switch of theme reached the rows; had it changed
    // nothing, the set would hold one.
    expect([colours.size, (await calls(page).count()) > 40]).toEqual([2, true]);
  },
);
