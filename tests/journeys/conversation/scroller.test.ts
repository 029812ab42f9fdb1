/*
 * Checks frame by frame that the transcript keeps its place while replies stream, parts fold,
 * questions are edited and threads are switched. A journey fills a thread with openRichThread,
 * which also starts the recording of painted frames, then acts inside framesOf and judges the
 * frames it gets. offTheEnd should find nothing while the view follows the reply, and drift should
 * stay within one pixel while the view is held. The helpers that wait for or stop a reply act on
 * the chat pane's current tab, so that tab must be the streaming one.
 */
import type { Locator, Page } from "playwright-core";
import {
  drift,
  framesOf,
  offTheEnd,
  type PaintedFrame,
  recordFrames,
  rowsInView,
  takeFrames,
  turnWheel,
  untilAtRest,
} from "../../helpers/page/painted-frames.ts";
import { chatRow, newConversation } from "../../helpers/page/sidebar.ts";
import {
  button,
  editBox,
  editorOf,
  messageBox,
  openMainThread,
  play,
  send,
  shownThread,
  transcript,
  turnHeader,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/** Longer than any journey; they stop it. */
async function playEndlessReply(page: Page) {
  const text = Array.from({ length: 800 }, (_, line) => `line ${line}`).join("\n\n");
  await play(page, { text, ms: 100_000 });
  await untilMoreHasCome(page, 120);
}

/**
 * The cast relies on at least one recorded frame, so recording must have been started before, as
 * openRichThread does.
 */
const lastFrame = async (page: Page) => (await takeFrames(page)).at(-1) as PaintedFrame;

async function openRichThread(page: Page, turns: number) {
  await openMainThread(page);
  await send(page, `[mock:history,${turns},rich]`);
  await transcript(page).getByText(`answer ${turns}`, { exact: true }).waitFor();
  await waitForSavedReply(page);
  // Started last, so that the frames painted while the history loads are not among those judged.
  await recordFrames(page);
}

/** Waits until so many more characters of the reply have come. */
function untilMoreHasCome(page: Page, characters = 25) {
  return page.evaluate(async (count) => {
    const { view } = window.__TOVANE_RUNTIME__?.panes.chat.tab?.content ?? {};
    // Measures the segments as JSON, so quotes and keys count too. Without a live message this is
    // "[]", length 2, and the wait would go on until one grows.
    const length = () => JSON.stringify(view?.liveMessage?.segments ?? []).length;
    const wanted = length() + count;
    while (length() < wanted) await new Promise(requestAnimationFrame);
  }, characters);
}

function stopReply(page: Page) {
  return page.evaluate(() => window.__TOVANE_RUNTIME__?.panes.chat.tab?.cancelStreaming());
}

async function dragScrollbarUp(page: Page) {
  const { x = 0, y = 0, width = 0, height = 0 } = (await transcript(page).boundingBox()) ?? {};
  await page.mouse.move(x + width - 4, y + height - 10);
  await page.mouse.down();
  await page.mouse.move(x + width - 4, y + height - 120, { steps: 4 });
  await page.mouse.up();
}

async function swipeDown(page: Page) {
  const session = await page.context().newCDPSession(page);
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...ys: number[]) =>
    session.send("Input.dispatchTouchEvent", { type, touchPoints: ys.map((y) => ({ x: 700, y })) });
  await touch("touchStart", 200);
  // The finger goes down, which moves the view up. The last step is 2 pixels, so the finger is
  // almost still when it lifts.
  for (const y of [230, 270, 310, 312]) await touch("touchMove", y);
  await touch("touchEnd");
}

journey(
  "the end of a streaming reply is in every frame, until the reader leaves it in any way",
  async ({ page, expect }) => {
    await openRichThread(page, 7);
    // Headings, lists, a table and code.
    await send(page, "[mock:text-only,6000]");
    // Eighteen messages: the history request with its reply, seven turns of two, and this message
    // with its reply.
    expect(offTheEnd(await framesOf(page, () => waitForSavedReply(page, 18)))).toEqual([]);

    await playEndlessReply(page);
    const press = (key: string) => () => transcript(page).press(key);
    const wheelToEnd = () => turnWheel(page, 20_000);
    // Each way is a pair: how the reader leaves the end and how they come back. The way back must
    // reach the end, because the next pair starts from there.
    const ways = {
      "a slight turn of the wheel": [() => turnWheel(page, -3), press("End")],
      touch: [() => swipeDown(page), wheelToEnd],
      scrollbar: [() => dragScrollbarUp(page), () => button(page, "Scroll to bottom").click()],
      PageUp: [press("PageUp"), press("End")],
      ArrowUp: [press("ArrowUp"), wheelToEnd],
      Home: [press("Home"), () => button(page, "Scroll to bottom").click()],
    } as const;
    for (const [way, [leave, comeBack]] of Object.entries(ways)) {
      await leave();
      // The scrolling of the reader's own move must be over, or it would count as drift.
      await untilAtRest(page);
      const away = await framesOf(page, () => untilMoreHasCome(page));
      expect(away.at(-1)?.toEnd, way).toBeGreaterThan(2);
      expect(drift(away, rowsInView(away)), way).toBeLessThanOrEqual(1);
      await comeBack();
      expect(offTheEnd(await framesOf(page, () => untilMoreHasCome(page))), way).toEqual([]);
    }

    await turnWheel(page, -200);
    // The end of the reply must not move the rows in view either, since the reader has left the
    // end. The message sent after it brings the view back there.
    const ending = await framesOf(page, () => stopReply(page).then(() => waitForSavedReply(page)));
    expect(drift(ending, rowsInView(ending))).toBeLessThanOrEqual(1);
    await send(page, "[mock:text-only,500]");
    expect(offTheEnd(await framesOf(page, () => waitForSavedReply(page, 22)))).toEqual([]);
  },
);

journey(
  "a reply is read while it is written, and no line moves when its work folds",
  async ({ page, expect }) => {
    await openRichThread(page, 4);
    const text = Array.from({ length: 40 }, (_, line) => `line ${line}`).join("\n\n");
    const endOf = async (messageCount: number, beforeEnd?: () => Promise<unknown>) => {
      // The text comes at once and the wait keeps the turn open, so the reader has the whole
      // answer while the header still says Working.
      await play(page, { thinking: "Hm." }, { text, ms: 0 }, { wait: 4000 });
      // Each call plays the same text again, so the index picks the newest copy: 12 messages give
      // 12 / 2 - 6 = 0, and 14 give 1.
      await transcript(page)
        .getByText("line 39", { exact: true })
        .nth(messageCount / 2 - 6)
        .waitFor();
      expect(await turnHeader(page).innerText()).toContain("Working");
      await beforeEnd?.();
      const frames = await framesOf(page, () => waitForSavedReply(page, messageCount));
      expect(drift(frames, rowsInView(frames))).toBeLessThanOrEqual(1);
      return (await lastFrame(page)).rows.slice(-3).map((row) => row.text.slice(0, 7));
    };
    expect(await endOf(12)).toEqual([expect.stringContaining("/play"), "Thought", "line 0l"]);
    expect(await endOf(14, () => turnWheel(page, -200))).toEqual(["Worked ", "Thought", "line 0l"]);
  },
);

journey("what is unfolded or folded stays under the pointer", async ({ page, expect }) => {
  await openRichThread(page, 4);
  const long = Array.from({ length: 12 }, (_, line) => `line ${line}`).join("\n\n");
  await play(
    page,
    { thinking: long, ms: 0 },
    { tool: "fs", input: { action: "read", path: "notes.md" }, error: long, ms: 0 },
    { text: "That is all.", ms: 0 },
  );
  await waitForSavedReply(page, 12);

  const toggle = async (header: Locator) => {
    const { x = 0, y = 0 } = (await header.boundingBox()) ?? {};
    const wasOpen = await header.getAttribute("aria-expanded");
    const frames = await framesOf(page, () => page.mouse.click(x + 20, y + 8));
    // Rows are measured from the top of the transcript, so the pointer's height in the page is
    // turned into that measure.
    const top = y + 8 - Number((await transcript(page).boundingBox())?.y);
    const clicked = (frames[0] as PaintedFrame).rows.filter(
      (row) => row.top <= top && row.bottom > top,
    );
    // A click that missed would leave everything still and pass the drift check.
    expect(await header.getAttribute("aria-expanded")).not.toBe(wasOpen);
    expect(drift(frames, clicked)).toBeLessThanOrEqual(1);
    // Questions leave their places to stay on top.
    const gaps = frames.flatMap(({ rows }) =>
      rows.flatMap((row, index) => {
        // Neighbouring rows must touch in each frame: a gap or an overlap of half a pixel or more
        // fails.
        const above = rows[index - 1];
        return above && !above.isQuestion && !row.isQuestion
          ? Math.abs(row.top - above.bottom)
          : [];
      }),
    );
    expect(Math.max(...gaps)).toBeLessThan(0.5);
  };

  const steps = transcript(page).locator(
    "[data-row=assistant-segment] [aria-expanded]:not([aria-haspopup])",
  );
  await toggle(turnHeader(page));
  await toggle(steps.nth(1));
  await toggle(steps.nth(0));
  // Folding at the very end leaves less to scroll than the view needs to stay.
  await turnWheel(page, 40);
  await toggle(steps.nth(0));
  await toggle(turnHeader(page));
});

journey(
  "the question stays on top of its answer, gives way to the next, and is edited there",
  async ({ page, expect }) => {
    await openRichThread(page, 28);
    const tops = new Set<string>();
    while (tops.size < 3) {
      for (const { rows } of await framesOf(page, () => turnWheel(page, -170))) {
        const questions = rows.filter(({ isQuestion }) => isQuestion);
        // After slice(1) the index is one behind, so questions[index] is the question before the
        // one at hand.
        const overlaps = questions
          .slice(1)
          .filter(({ top }, index) => top < Number(questions[index]?.bottom) - 0.5);
        expect(overlaps).toEqual([]);
        // An answer that starts above the edge and reaches past 100 pixels fills the top, so its
        // own question must be resting there, 16 pixels down.
        const read = rows.find(
          ({ isQuestion, top, bottom }) => !isQuestion && top < 0 && bottom > 100,
        );
        if (!read) continue;
        const onTop = questions.find(({ top }) => Math.abs(top - 16) <= 1);
        expect(onTop?.text).toContain(read.text.match(/^answer (\d+)/)?.[1]);
        tops.add(String(onTop?.text));
      }
    }

    const onTop = (await lastFrame(page)).rows.filter(
      ({ isQuestion, top }) => isQuestion && Math.abs(top - 16) <= 1,
    );
    const { x = 0, y = 0, width = 0 } = (await transcript(page).boundingBox()) ?? {};
    const editing = await framesOf(page, async () => {
      await page.mouse.click(x + width / 2 + 370, y + 40);
      await editBox(page).waitFor();
    });
    expect(drift(editing, onTop)).toBeLessThanOrEqual(1);

    // An edit that comes back into the page takes the keyboard, but not the view.
    while ((await editBox(page).count()) > 0) await turnWheel(page, -1000);
    while ((await editBox(page).count()) === 0) await turnWheel(page, 400);
    await editorOf(editBox(page)).waitFor();
    await untilAtRest(page);
    // Still more than 720 pixels down: taking the focus did not pull the view to the box.
    const below = Number((await editBox(page).boundingBox())?.y) - y;
    expect(below).toBeGreaterThan(720);
    await turnWheel(page, below - 30);

    // Copying from an answer keeps the edit; a plain click beside it ends it.
    await turnWheel(page, -250);
    const textX = x + width / 2 - 370;
    await page.mouse.move(textX, y + 130);
    await page.mouse.down();
    await page.mouse.move(textX + 30, y + 190);
    await page.mouse.up();
    expect(await page.evaluate(() => String(getSelection()))).toContain("line");
    await page.mouse.dblclick(textX, y + 100);
    await takeFrames(page, 30);
    expect(await editBox(page).count()).toBe(1);
    await page.mouse.click(x + 14, y + 300);
    await editBox(page).waitFor({ state: "detached" });
  },
);

journey(
  "a thread is found again as it was left: hidden, narrowed, or under a taller composer",
  async ({ page, expect }) => {
    await openRichThread(page, 4);
    const words = Array.from({ length: 1200 }, (_, index) => `w${index}`).join(" ");
    await play(page, { text: words, ms: 0 });
    await waitForSavedReply(page, 12);
    await turnWheel(page, -700);
    const wordTops = () =>
      transcript(page).evaluate((log) => {
        // The reply is one paragraph with one text node, and each word has a single w, so the
        // index of a top is the number of its word.
        const text = [...log.querySelectorAll("p")].at(-1)?.firstChild as Text;
        return Array.from(text.data.matchAll(/w/g), ({ index }) => {
          const range = new Range();
          range.setStart(text, index);
          range.setEnd(text, index + 1);
          return range.getBoundingClientRect().top - log.getBoundingClientRect().top;
        });
      });
    const tops = await wordTops();
    // The first word below 112 pixels stands for the place where the reader was. Narrowing breaks
    // the lines anew, so a word is followed and not a line.
    const read = tops.findIndex((top) => top > 112);
    const growComposer = () => messageBox(page).fill("line\n".repeat(10));

    await newConversation(page);
    await send(page, "[mock:history,4,rich]");
    await waitForSavedReply(page, 10);
    await playEndlessReply(page);
    // Held as a handle because the pane's current tab is about to be another one.
    const streaming = await page.evaluateHandle(() => window.__TOVANE_RUNTIME__?.panes.chat.tab);

    await chatRow(page, "Tovane").click();
    await shownThread(page, "Tovane").waitFor();
    expect(await wordTops()).toEqual(tops);
    const still = await framesOf(page, growComposer);
    expect(drift(still, rowsInView(still))).toBeLessThanOrEqual(1);
    await page.setViewportSize({ width: 860, height: 720 });
    await takeFrames(page);
    const lineHeight = 26;
    expect(Math.abs(Number((await wordTops())[read]) - Number(tops[read]))).toBeLessThanOrEqual(
      2 * lineHeight,
    );

    await takeFrames(page);
    // Both happen in one task of the page, so the frames kept begin with the first one painted
    // after the switch.
    await streaming.evaluate((tab) => {
      window.__TOVANE_RUNTIME__?.panes.chat.tabs.setActiveTab(tab?.id ?? "");
      window.paintedFrames.length = 0;
    });
    await untilMoreHasCome(page);
    await growComposer();
    await page.setViewportSize({ width: 700, height: 600 });
    await untilMoreHasCome(page);
    expect(offTheEnd(await takeFrames(page))).toEqual([]);
    await stopReply(page);
  },
);
