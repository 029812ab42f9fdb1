/*
 * Checks that long threads are loaded in parts: they open at the end, grow backwards as one
 * scrolls, and let go of rows again after a visit far back. The transcript counts its scroll
 * position from the newest end, so 0 is the bottom and earlier rows lie at negative values.
 * Loading takes a while, so the journeys wait for a count to grow before they go on.
 */
import { journey } from "./journey.ts";
import { signIn } from "./sign-in.ts";
import {
  button,
  openMainThread,
  patiently,
  send,
  shownTexts,
  transcript,
  turnHeader,
  waitForSavedReply,
} from "./thread-pane.ts";

journey(
  "a long thread opens at its end, and leads back without a gap, a repeat or a jump",
  async ({ page, ownService, expect }) => {
    // Writing so many turns would hold up the journeys that share a service.
    await signIn(page, { url: ownService.url });
    await send(page, "[mock:history,5000]");
    const last = transcript(page).getByText("answer 5000", { exact: true });
    await last.waitFor();
    await page.reload();
    await last.waitFor();
    // The last row has to be in view after the reload without any scrolling.
    expect(await last.evaluate((row) => row.getBoundingClientRect().bottom < innerHeight)).toBe(
      true,
    );

    const rows = page.locator("article");
    while ((await rows.count()) < 100) {
      const [top, count] = await transcript(page).evaluate((log) => {
        // Further than the log reaches, so the browser stops at the earliest loaded row.
        log.scrollTo({ top: -log.scrollHeight });
        const shown = log.querySelectorAll("article");
        return [shown[0]?.getBoundingClientRect().top ?? 0, shown.length] as const;
      });
      await expect.poll(() => rows.count(), patiently).toBeGreaterThan(count);
      // New rows are put in front, so the row that was first is found by counting from the end:
      // with 20 rows before and 40 now, it is the twentieth from the last.
      const topNow = await transcript(page).evaluate(
        (log, fromEnd) =>
          [...log.querySelectorAll("article")].at(-fromEnd)?.getBoundingClientRect().top,
        count,
      );
      // A precision of -1 allows a difference of less than 5 pixels.
      expect(topNow).toBeCloseTo(top, -1);
    }
    const texts = await shownTexts(page);
    // Each turn has two texts. With 100 of them the first turn is 5001 - 50 = 4951, and the last
    // text, at index 99, belongs to 4951 + 49 = 5000.
    const first = 5001 - texts.length / 2;
    expect(texts).toEqual(
      texts.map(
        (_, index) => `${index % 2 ? "answer" : "question"} ${first + Math.floor(index / 2)}`,
      ),
    );
  },
);

journey(
  "who has read far back gets the newest messages again at the end",
  async ({ page, otherPage, expect }) => {
    await openMainThread(page, otherPage);
    await send(page, "[mock:history,520]");
    await transcript(page).getByText("answer 520", { exact: true }).waitFor();
    const rows = page.locator("article");
    await expect.poll(() => rows.count(), patiently).toBeGreaterThan(20);
    await transcript(page).evaluate((log) => {
      log.scrollTo({ top: -log.scrollHeight });
      window.__TOVANE_RUNTIME__?.panes.chat.tab?.content?.history.reachTurn(1);
    });
    await transcript(page).getByText("answer 1", { exact: true }).waitFor();
    await transcript(page).evaluate((log) => log.scrollTo({ top: -log.scrollHeight }));

    // The new turn comes from the other page, while this one is at the beginning of the thread.
    await send(otherPage, "[mock:text-only,100]");
    await waitForSavedReply(otherPage);
    await transcript(page).evaluate((log) => log.scrollTo({ top: 0 }));
    await transcript(page).getByText("[mock:text-only,100]").waitFor();
    expect(await rows.count()).toBeLessThanOrEqual(100);
  },
);

journey(
  "the earlier steps of a long reply load page by page",
  async ({ page, otherPage, expect }) => {
    const { email } = await openMainThread(page);
    await send(page, "[mock:many-tools,200,0]");
    await waitForSavedReply(page);
    // Signs in after the reply is saved, so this page has to load it instead of watching it grow.
    await signIn(otherPage, { email });
    const run = otherPage.getByRole("button", { name: /^Wrote \d+ files/ });
    const loaded = async () => Number(/\d+/.exec(await run.first().innerText()));
    await turnHeader(otherPage).click();
    await button(otherPage, "Earlier steps").waitFor();
    // The count has to rise after each click before the next one, until all 200 files are there
    // and the button goes away.
    for (let count = await loaded(); count < 200; count = await loaded()) {
      await button(otherPage, "Earlier steps").click();
      await expect.poll(loaded, patiently).toBeGreaterThan(count);
    }
    await button(otherPage, "Earlier steps").waitFor({ state: "detached" });
  },
);
