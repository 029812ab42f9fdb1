/*
 * Compares a thread of 10,000 rows with one of 30 in the running app: opening, wheel steps,
 * streaming, typing and streaming out of view. One page goes through these stages in a fixed
 * order, because the later ones need the earlier: the reply begun in the long thread must still
 * stream when the short one is opened over it. countRowRenders sits in the page from its load and
 * adds to window.benchRowRenders, which the test sets to zero before the span it measures.
 */
import { signIn } from "#platform/service/sync/testing.ts";
import type { RenderBlock } from "#shared/runtime/conversation/thread/display/blocks/render-block.ts";
import type { ThreadMessage } from "#shared/runtime/conversation/thread/records/messages.ts";
import { editorOf, messageBox, send } from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { watchLongTasks } from "./drawn-reply.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { countLateKeys } from "./meters/late-keys.ts";
import { median } from "./meters/median.ts";
import { lostFrames, metricsOf } from "./meters/page-meters.ts";
import { makeThread, openThread } from "./meters/remote-threads.ts";
import type { Fiber } from "./meters/render-count.ts";

declare global {
  interface Window {
    benchRowRenders: { live: number; others: number };
  }
}

/** Opening, scrolling and streaming in a thread of 10,000 rows. */
export async function measureScroller(url: string): Promise<Figure[]> {
  const user = await signIn(url, "scroller");
  // A turn is a question and an answer, so 15 turns make 30 rows. Answers count from 0, hence the
  // last of 15 is answer 14.
  const short = { id: await makeThread(url, user, 15), end: "answer 14" };
  // Both have five turns on their newest page.
  const long = { id: await makeThread(url, user, 5005), end: "answer 5004" };
  const profile = await openProfile(url);
  try {
    await profile.context.addInitScript(countRowRenders);
    const page = await profile.openAs("scroller");
    const metric = await metricsOf(page);

    const openings = { short: [] as number[], long: [] as number[] };
    // Short and long take turns, so every opening is a real change of thread and drift in the
    // machine's speed touches both.
    for (let round = 0; round < 21; round++) {
      openings.short.push((await openThread(page, short.id, short.end)).ms);
      openings.long.push((await openThread(page, long.id, long.end)).ms);
    }

    const wheelRatios: number[] = [];
    // Answers the main thread's time for 25 wheel steps over the given number of rows. The short
    // thread is opened first each time, so both sizes start from the same state.
    const wheelSteps = async (rowCount: number) => {
      await openThread(page, short.id, short.end);
      await page.evaluate(showMadeUpRows, rowCount);
      await page.mouse.move(700, 300);
      // Lets the drawing of the new rows end before the time is read.
      await page.waitForTimeout(500);
      const before = await metric("ThreadTime");
      for (let step = 0; step < 25; step++) {
        await page.mouse.wheel(0, -120);
        // A frame after each step keeps several steps from being drawn as one.
        await page.evaluate(() => new Promise(requestAnimationFrame));
      }
      return (await metric("ThreadTime")) - before;
    };
    for (let round = 0; round < 7; round++) {
      // Both runs of a round stand side by side in one ratio. The unit of ThreadTime cancels out.
      wheelRatios.push((await wheelSteps(10_000)) / (await wheelSteps(100)));
    }

    await openThread(page, short.id, short.end);
    await openThread(page, long.id, long.end);
    // This reply has to outlast everything up to the isStillStreaming check: two seconds of
    // waiting, thirty of counting frames, a hundred keys and six more seconds in the other thread.
    await send(page, "[mock:rate,200,60]");
    await page.getByText("1 2 3").waitFor();
    // The question changes once more, when its saved row comes.
    await page.waitForTimeout(2000);
    const longestTask = await watchLongTasks(page);
    // Throws away what was counted since the page loaded, the last change of the question
    // included.
    await page.evaluate(() => Object.assign(window.benchRowRenders, { live: 0, others: 0 }));
    const lost = await lostFrames(page, () => page.waitForTimeout(30_000));
    const renders = await page.evaluate(() => window.benchRowRenders);
    // If the growing row itself was not seen, the count of other rows would be 0 for want of
    // watching.
    if (renders.live === 0) throw new Error("No row was seen to grow");
    await editorOf(messageBox(page)).click();
    const lateKeys = await countLateKeys(page);
    const longestMs = await longestTask();

    await openThread(page, short.id, short.end);
    await page.waitForTimeout(1000);
    // Read a second after the short thread opened, so the layouts of the opening are left out.
    // What comes in the next five seconds is charged to the hidden thread.
    const layoutsBefore = await metric("LayoutCount");
    await page.waitForTimeout(5000);
    const hiddenLayouts = (await metric("LayoutCount")) - layoutsBefore;
    // Runs in the page. It asks for the thread by its id, since the open tab is now the short one.
    const isStillStreaming = (id: string) =>
      window.__TOVANE_RUNTIME__?.panes.chat.tabs.getThreadTab(id)?.content?.display
        .isStreamingTailActive;
    // A reply that has ended would cause no layouts either, and the 0 would mean nothing.
    if (!(await page.evaluate(isStillStreaming, long.id))) throw new Error("The reply is over");

    const openMs = median(openings.long);
    return [
      { name: "Opening 10,000 rows to 30", value: openMs / median(openings.short), limit: 1.2 },
      { name: "Opening them from the device", value: openMs, limit: 100, unit: " ms" },
      { name: "A wheel step in 10,000 rows to one in 100", value: median(wheelRatios), limit: 1.2 },
      {
        name: "Frames lost to 200 events a second",
        value: 100 * lost,
        limit: 5,
        unit: " %",
      },
      { name: "Longest task, if one took 50 ms", value: longestMs, limit: 50, unit: " ms" },
      { name: "Views of other messages drawn again", value: renders.others, limit: 0 },
      { name: "Of 100 keys, not painted in the next frame", value: lateKeys, limit: 5 },
      { name: "Layouts while a hidden thread streams", value: hiddenLayouts, limit: 0 },
    ];
  } finally {
    await profile.close();
  }
}

/** Runs in the page: puts copies of the last turn behind it, since no history holds so many rows. */
function showMadeUpRows(count: number) {
  const thread = window.__TOVANE_RUNTIME__?.panes.chat.tab?.content;
  if (!thread) throw new Error("No thread is open");
  const turn = thread.view.messages.slice(-2);
  // Questions and answers alternate, and the pair shares a turn_order. Index 4 gives turn_order
  // 1003 and global_message_order 1005; index 5 gives 1003 again and 1006.
  const copies = Array.from({ length: count }, (_, index) => ({
    ...(turn[index % 2] as ThreadMessage),
    id: `copy-${index}`,
    turn_order: (index >> 1) + 1001,
    global_message_order: index + 1001,
  }));
  thread.view.setCanonicalRows(copies);
  // Stops the run if fewer blocks came out than rows went in, because a shorter list would make
  // the wheel ratio look better than it is.
  if (thread.display.blocks.visibleRenderBlocks.length < count) throw new Error("Rows are missing");
}

/** Runs in the page: counts the views that are drawn again within rows. */
function countRowRenders() {
  window.benchRowRenders = { live: 0, others: 0 };
  const performedWork = 1;
  const visit = (first: Fiber | null, liveId: unknown, outer?: RenderBlock) => {
    for (let fiber = first; fiber; fiber = fiber.sibling) {
      const given = fiber.memoizedProps?.block as RenderBlock | undefined;
      // A block without a messageId does not name a message, so the one from further up stays in
      // force for this fiber and those below it.
      const block = given?.messageId ? given : outer;
      // Needs a former self as well as the flag, so rows that are drawn for the first time, as by
      // scrolling, are not counted.
      if (block && fiber.alternate && fiber.flags & performedWork) {
        window.benchRowRenders[block.messageId === liveId ? "live" : "others"]++;
      }
      // Below a fiber that is its own former self nothing was drawn.
      if (fiber.child !== fiber.alternate?.child) visit(fiber.child, liveId, block);
    }
  };
  Object.assign(window, {
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberUnmount() {},
      onCommitFiberRoot(_id: number, root: { current: Fiber }) {
        const live = window.__TOVANE_RUNTIME__?.panes.chat.tab?.content?.view.liveMessage;
        // While no message is live there is nothing to tell it apart from, so such commits are
        // passed over.
        if (live) visit(root.current, live.id);
      },
    },
  });
}
