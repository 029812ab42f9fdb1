/*
 * Checks what a reader sees while a long thread loads, scrolls or jumps to a message. Several
 * journeys record the painted frames with the positions of their rows, then ask whether rows moved
 * that should have stood still. One message such as [mock:history,300] makes a whole thread, whose
 * turns read "question 1", "answer 1" and so on. Recording has to begin before the moment to be
 * observed, and it goes on over a reload.
 */
import type { Page } from "playwright-core";
import {
  drift,
  framesOf,
  offTheEnd,
  type PaintedFrame,
  recordFrames,
  rowsInView,
  takeFrames,
  turnWheel,
} from "../../helpers/page/painted-frames.ts";
import { newConversation } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import {
  openMainThread,
  send,
  transcript,
  turnHeader,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey, threadJourney } from "../journey.ts";

/**
 * The match is exact because "answer 1" would otherwise also find "answer 10".
 */
const shownText = (page: Page, text: string) => transcript(page).getByText(text, { exact: true });

/**
 * The number of the first question among the drawn rows, or NaN if there is none, for which any
 * comparison by size is false.
 */
const firstQuestionIn = ({ rows }: PaintedFrame) =>
  Number(/^question (\d+)/.exec(rows.find(({ isQuestion }) => isQuestion)?.text ?? "")?.[1]);

journey(
  "a thread of ten thousand rows shows nothing before its end is in place, and then nothing moves",
  async ({ page, ownService, expect }) => {
    // Writing so many turns would hold up the journeys that share a service.
    await signIn(page, { url: ownService.url });
    // The newest page has one turn, so the one before it comes after the first rows are shown.
    await send(page, "[mock:history,5000]");
    await shownText(page, "answer 5000").waitFor();
    await recordFrames(page);
    await page.reload();
    await shownText(page, "answer 4996").waitFor();

    // Frames from before the thread is shown are dropped, so the first one left is the first that
    // a reader sees.
    const frames = (await takeFrames(page, 30)).filter(({ isShown }) => isShown);
    const { rows } = frames[0] as PaintedFrame;
    expect(rows.at(-1)?.text).toContain("answer 5000");
    expect(offTheEnd(frames)).toEqual([]);
    // The last two rows are followed through the frames. The page that arrives above them may move
    // them by no more than 1.
    expect(drift(frames, rows.slice(-2))).toBeLessThanOrEqual(1);
  },
);

journey(
  "what is being read stays still while pages, pictures and true heights arrive above it",
  async ({ page, expect }) => {
    await openMainThread(page);
    await send(page, "[mock:history,300,rich]");
    await shownText(page, "answer 300").waitFor();
    const lastPicture = transcript(page).locator("img[src*='turn=300']");
    await lastPicture.evaluate((picture: HTMLImageElement) => picture.decode());
    // Each further picture comes some steps after its row was drawn.
    const pictures: (() => unknown)[] = [];
    await page.route("**/slow.png*", (route) => {
      // The delay of 2000 ms is taken out of the address. The test holds the request itself and so
      // decides when the picture comes.
      const url = route.request().url().replace("ms=2000", "ms=0");
      pictures.push(() => route.continue({ url }).catch(() => {}));
    });
    await recordFrames(page);

    // Rows are followed from frame to frame: each is where it was, or one whole step further down.
    const step = 550;
    // The wheel stops at the first row there is, so a page that is late has to come before the next step.
    const untilRoomAbove = () =>
      transcript(page).evaluate(async (log, step) => {
        while (log.scrollTop < step) await new Promise(requestAnimationFrame);
      }, step);
    await turnWheel(page, -100);
    await untilRoomAbove();
    const faults: string[] = [];
    const seen = new Set<number>();
    // The loop doesn't count: oldest is read from the last frame of each round, which goes one
    // step further up.
    for (let oldest = 300; oldest > 283; ) {
      const frames = await framesOf(page, async () => {
        await turnWheel(page, -step);
        // splice empties the list while handing it over, so pictures requested during this round
        // wait for the next one.
        for (const letThrough of pictures.splice(0)) await letThrough();
        await untilRoomAbove();
      });
      const [before, after] = [frames[0], frames.at(-1)] as [PaintedFrame, PaintedFrame];
      // The row that counts as being read is the last answer that starts above 128. It is found
      // again in the other frames by its id.
      const read = before.rows.findLast(({ isQuestion, top }) => !isQuestion && top < 128);
      // How far the bottom of that row has moved down since the first frame. If the row is missing
      // from a frame this is NaN, which fails the comparisons below and is reported as a fault.
      const moves = frames.map(({ rows }) => {
        return Number(rows.find(({ id }) => id === read?.id)?.bottom) - Number(read?.bottom);
      });
      // With a step of 550, moves of 0, 200, 550 are steady, while 0, 550, 500 are not, because
      // the row went back up. A difference of 1 is let pass.
      const isSteady = moves.every(
        (move, index) => move >= (moves[index - 1] ?? 0) - 1 && move <= step + 1,
      );
      if (!isSteady || !(Math.abs(Number(moves.at(-1)) - step) <= 1))
        faults.push(`${read?.text}: ${moves}`);

      // A row that is no question counts as 300, so it adds no turn of its own.
      for (const { text } of after.rows) seen.add(Number(/^question (\d+)/.exec(text)?.[1] ?? 300));
      const onScreen = after.rows.filter(({ top, bottom }) => bottom > 0 && top < after.height);
      // At most 17 rows may be drawn beyond those on the screen, however long the thread is.
      expect(after.rows.length).toBeLessThanOrEqual(onScreen.length + 2 * 8 + 1);
      oldest = firstQuestionIn(after);
    }
    expect(faults).toEqual([]);
    // If 283 is the oldest turn seen, the turns from there to 300 are 301 - 283 = 18. A question
    // that was skipped would make the set smaller.
    expect(seen.size).toBe(301 - Math.min(...seen));

    // The rest of the way, in leaps to the top: each brings a page, and nothing moves when it comes.
    while (!(await transcript(page).getByText("[mock:history,300,rich]").isVisible())) {
      await transcript(page).evaluate((log) => {
        log.scrollTop = 0;
        // The old frames are dropped in the same go as the leap, so those taken next show just
        // what follows it.
        window.paintedFrames.length = 0;
      });
      const frames = await takeFrames(page, 6);
      expect(drift(frames, rowsInView(frames))).toBeLessThanOrEqual(1);
    }
  },
);

/** The ids of an old answer and of its thought, which takes loading them. */
function idsOfAnswer(page: Page, turn: number) {
  return page.evaluate(async (turn) => {
    const thread = window.__TOVANE_RUNTIME__?.panes.chat.tab?.content;
    // The view stops following the end of the thread before it is sent to an old turn.
    thread?.display.scroll.unpinFollow();
    thread?.history.reachTurn(turn);
    // Looks again on each frame until the answer has been loaded, with no time limit of its own.
    for (;;) {
      await new Promise(requestAnimationFrame);
      // The stored turn_order is one higher than the number in the text, so answer 113 is found at
      // 114.
      const answer = thread?.view.messages.find(
        ({ role, turn_order }) => role === "assistant" && turn_order === turn + 1,
      );
      if (!answer) continue;
      const { threadId } = thread as { threadId: string };
      return { threadId, messageId: answer.id, segmentId: answer.segments[0]?.segmentId };
    }
  }, turn);
}

function openAt(
  page: Page,
  threadId: string,
  scrollToMessageId: string,
  scrollToSegmentId?: string,
) {
  const config = { type: "thread", threadId, scrollToMessageId, scrollToSegmentId } as const;
  // The opening isn't awaited, so this returns before the message is in place, and callers have to
  // wait for what they expect to see.
  return page.evaluate((config) => {
    void window.__TOVANE_RUNTIME__?.panes.navigation.openResource({ config });
  }, config);
}

journey(
  "a link puts an old message into the middle, whether its thread is open or not",
  async ({ page, otherPage, expect }) => {
    // The thread is built and its ids are looked up on the other page, so this one, signed in
    // later with the same address, has none of it loaded.
    const { email } = await openMainThread(otherPage);
    await newConversation(otherPage);
    await send(otherPage, "[mock:history,205,rich]");
    await shownText(otherPage, "answer 205").waitFor();
    // Answers 113 and 73 have two lines; answer 33 has a thought, folded away.
    const [newer, older, folded] = [
      await idsOfAnswer(otherPage, 113),
      await idsOfAnswer(otherPage, 73),
      await idsOfAnswer(otherPage, 33),
    ];
    const { threadId } = newer;
    await signIn(page, { email });
    await recordFrames(page);
    const offCentre = ({ rows, height }: PaintedFrame, text: string) => {
      const row = rows.findLast((row) => row.text.startsWith(text));
      // Half the height is taken from the middle of the row: in a view 800 high, a row from 380 to
      // 440 is 10 off. A missing row is infinitely far away, so a poll goes on.
      return row ? Math.abs((row.top + row.bottom - height) / 2) : Infinity;
    };
    const nowOffCentre = async (text: string) =>
      offCentre((await takeFrames(page)).at(-1) as PaintedFrame, text);
    // Half of the gap below a row.
    const slack = 9;

    await openAt(page, threadId, newer.messageId);
    await shownText(page, "answer 113").waitFor();
    const shown = (await takeFrames(page, 20)).filter(({ isShown }) => isShown);
    // The message has to be in the middle from the first frame shown, not after a correction.
    expect(offCentre(shown[0] as PaintedFrame, "answer 113")).toBeLessThan(slack);
    expect(drift(shown, rowsInView(shown))).toBeLessThanOrEqual(1);

    await openAt(page, threadId, older.messageId);
    await expect.poll(() => nowOffCentre("answer 73")).toBeLessThan(slack);
    // The view is moved away and the same link opened again, which must lead back although the
    // target hasn't changed.
    await turnWheel(page, -300);
    await openAt(page, threadId, older.messageId);
    await expect.poll(() => nowOffCentre("answer 73")).toBeLessThan(slack);

    await openAt(page, threadId, folded.messageId, folded.segmentId);
    await expect.poll(() => nowOffCentre("Thought")).toBeLessThan(slack);

    await page.evaluate(() => {
      const { tabs } = window.__TOVANE_RUNTIME__?.panes.chat ?? {};
      tabs?.detachTab(tabs.activeTabId ?? "");
    });
    // The tab was detached, so the thread opens afresh. An id that belongs to no message has to
    // lead to the end of the thread.
    await openAt(page, threadId, crypto.randomUUID());
    await transcript(page).and(page.locator("[aria-busy=false]")).getByText("answer 205").waitFor();
    expect(offTheEnd((await takeFrames(page)).slice(-1))).toEqual([]);
  },
);

journey(
  "who has read far back gets the newest messages again at the end",
  async ({ page, otherPage, expect }) => {
    await openMainThread(page, otherPage);
    await send(page, "[mock:history,520]");
    await shownText(page, "answer 520").waitFor();
    const { threadId, messageId } = await idsOfAnswer(page, 1);
    await openAt(page, threadId, messageId);
    await shownText(page, "answer 1").waitFor();

    await send(otherPage, "[mock:text-only,100]");
    await waitForSavedReply(otherPage);
    await transcript(page).press("End");
    await transcript(page).getByText("[mock:text-only,100]").waitFor();
    const held = () => window.__TOVANE_RUNTIME__?.panes.chat.tab?.content?.view.messages.length;
    // Having been at turn 1 of 520 and then at the end, the view may not still hold what lies
    // between.
    expect(await page.evaluate(held)).toBeLessThanOrEqual(100);
  },
);

threadJourney(
  "find, Home and End lead to any place of a long thread, and reading goes on from there",
  async ({ page, expect }) => {
    await send(page, "[mock:history,1200]");
    await shownText(page, "answer 1200").waitFor();
    await page.keyboard.press("Control+f");
    // The places lie in both directions from one another. The last of them, 402, is where the
    // reading below starts.
    for (const turn of [177, 903, 1200, 402]) {
      await page.getByRole("textbox", { name: "Find in page" }).fill(`question ${turn}`);
      const mark = transcript(page).locator("[data-find-active=true]");
      // The active mark must be the question itself, so a hit in another row wouldn't do.
      await mark.and(shownText(page, `question ${turn}`)).waitFor();
    }
    await page.keyboard.press("Escape");

    // Pages that are missing come before the reader gets to them, so no question is left out.
    await recordFrames(page);
    const seen = new Set<number>();
    while (!seen.has(450)) {
      const [frame] = (await framesOf(page, () => turnWheel(page, 400))).slice(-1);
      for (const { text } of frame?.rows ?? []) {
        const [, turn] = /^question (\d+)/.exec(text) ?? [];
        if (turn) seen.add(Number(turn));
      }
    }
    const [first, last] = [Math.min(...seen), Math.max(...seen)];
    // Without a gap, the number of questions seen equals the span: from 402 to 450 that is 49. A
    // last question below 500 shows that the view didn't leap towards the end.
    expect([seen.size, last < 500]).toEqual([last - first + 1, true]);

    await transcript(page).press("Home");
    await shownText(page, "[mock:history,1200]").waitFor();
    await transcript(page).press("End");
    await shownText(page, "answer 1200").waitFor();
  },
);

journey(
  "the earlier steps of a long reply load as the reader goes up to them",
  async ({ page, otherPage, expect }) => {
    const { email } = await openMainThread(page);
    await send(page, "[mock:many-tools,200,0]");
    await waitForSavedReply(page);
    // The second page signs in after the reply has been saved, so it has to load the reply and
    // doesn't see it being written.
    await signIn(otherPage, { email });
    const run = otherPage.getByRole("button", { name: /^Wrote \d+ files/ });
    await turnHeader(otherPage).click();
    // Each look first turns the wheel a little, so the poll itself does the going up. The number
    // in the heading rises as earlier steps load, until it reaches 200.
    const goUp = async () => {
      await turnWheel(otherPage, -100);
      return run.first().innerText();
    };
    await expect.poll(goUp).toContain("Wrote 200 files");
  },
);
