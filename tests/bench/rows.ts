/*
 * Measures, in a real browser, what the rows of a conversation cost. measureRows loads a gallery
 * page whose own script does the timing, and turns its answer into figures. measureDrawnSegments
 * streams a mocked reply into the app, while watchFinishedRows counts in the page what still
 * happens to segments that have already finished. Those two meet in window.benchSegments: the
 * page's script fills it, and the test reads it once the reply is saved.
 */
import type { Browser } from "playwright-core";
import type { SegmentView } from "#shared/runtime/conversation/thread/display/messages/segment-views.ts";
import { serveGallery } from "../helpers/gallery.ts";
import { openMainThread, send, waitForSavedReply } from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { watchLongTasks } from "./drawn-reply.ts";
import { openProfile } from "./meters/browser-profile.ts";
import type { Fiber } from "./meters/render-count.ts";
import type {} from "./pages/rows-page.ts";

declare global {
  interface Window {
    benchSegments: { finished: Set<string>; redrawn: number; changedNodes: number };
  }
}

/** From the records of messages to the list of rows. */
export async function measureRows(browser: Browser): Promise<Figure[]> {
  const server = await serveGallery("../tests/bench/pages/rows-page.ts");
  const page = await browser.newPage();
  try {
    await page.goto(server.url);
    await page.waitForFunction(() => window.benchRows);
    const measured = await page.evaluate(() => window.benchRows());
    return [
      { name: "10,000 rows from their records", value: measured.buildMs, limit: 50, unit: " ms" },
      { name: "An event there, against 100 rows", value: measured.eventRatio, limit: 1.5 },
      { name: "Other rows that events replace", value: measured.rebuiltByEvents, limit: 0 },
      { name: "Other rows that an opening replaces", value: measured.rebuiltByOpening, limit: 0 },
    ];
  } finally {
    await page.close();
    await server.close();
  }
}

/** Sixty segments that stream into open containers. */
export async function measureDrawnSegments(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  try {
    // This has to come before the page is made. React looks for the DevTools hook while it loads,
    // so a hook put in later would hear of no commits.
    await profile.context.addInitScript(watchFinishedRows);
    const page = await profile.context.newPage();
    await openMainThread(page);
    await send(page, "[mock:many-segments,60]");
    const longestTask = await watchLongTasks(page);
    await waitForSavedReply(page);
    // The size is taken within the page, because a Set does not arrive as a Set through evaluate.
    const { count, redrawn, changedNodes } = await page.evaluate(() => ({
      ...window.benchSegments,
      count: window.benchSegments.finished.size,
    }));
    // Without finished rows the zeros below would prove nothing. Fifty of sixty leaves room for
    // the last rows, which may end too late to get another streaming frame.
    if (count < 50) throw new Error(`Only ${count} rows were seen to finish`);
    return [
      { name: "Views of finished rows drawn again", value: redrawn, limit: 0 },
      { name: "Nodes changed in finished paragraphs", value: changedNodes, limit: 0 },
      {
        name: "Longest task, if one took 50 ms",
        value: await longestTask(),
        limit: 50,
        unit: " ms",
      },
    ];
  } finally {
    await profile.close();
  }
}

/** Runs in the page. A row counts as finished from the frame after the one that has shown it so. */
function watchFinishedRows() {
  const seen = { finished: new Set<string>(), redrawn: 0, changedNodes: 0 };
  // The same object, not a copy, so later increments show up in the window at once.
  window.benchSegments = seen;
  const finishedTexts = new WeakSet<Element>();
  // Keys of views that a commit has shown finished. The draw that finishes a row is a rightful
  // one, so the key waits here until the next frame moves it to `finished`; only draws after that
  // count.
  const ending = new Set<string>();
  const displayNow = () => window.__TOVANE_RUNTIME__?.panes.chat.tab?.content?.display;
  const isStreaming = () => displayNow()?.turnStatus.isAnyStreaming;

  const onFrame = () => {
    // Asked for first, so that the early return below does not end the loop.
    requestAnimationFrame(onFrame);
    const blocks = displayNow()?.blocks;
    if (!blocks || !isStreaming()) return;
    for (const key of ending) seen.finished.add(key);
    for (const text of document.querySelectorAll(
      "[data-segment=text]:not(:has(.streaming-cursor))",
    )) {
      // A text that has only begun has no cursor either.
      if (text.textContent) finishedTexts.add(text);
    }
    // Opens the activities that nobody has set yet, so that the segments stream into open
    // containers. A header that already has an override is left as it is.
    for (const { header } of blocks.visibleRenderBlocks) {
      const expansion = blocks.activityExpansion;
      if (header && !expansion.overrideFor(header.key)) expansion.set(header.key, true);
    }
    displayNow()?.scroll.requestPinToLatest();
  };
  requestAnimationFrame(onFrame);

  new MutationObserver((changes) => {
    for (const { target } of isStreaming() ? changes : []) {
      // A change of characters has a text node as its target, which has no closest(), so the
      // search starts at its parent.
      const element = target instanceof Element ? target : target.parentElement;
      const text = element?.closest("[data-segment=text]");
      // Counts records, not paragraphs: two changes to one finished paragraph add 2.
      if (text && finishedTexts.has(text)) seen.changedNodes++;
    }
  }).observe(document, { subtree: true, childList: true, characterData: true, attributes: true });

  // The bit in a fiber's flags by which React marks that the component ran in this render.
  const performedWork = 1;
  const visit = (first: Fiber | null, outer?: SegmentView) => {
    for (let fiber = first; fiber; fiber = fiber.sibling) {
      // A fiber without a segmentView of its own counts towards the nearest one above it, so small
      // views deep within a segment are found too.
      const view = (fiber.memoizedProps?.segmentView as SegmentView | undefined) ?? outer;
      if (view && !view.isStreaming) ending.add(view.key);
      // A fiber without an alternate is drawn for the first time, which is no redraw.
      const wasDrawn = fiber.alternate !== null && (fiber.flags & performedWork) !== 0;
      if (view && wasDrawn && seen.finished.has(view.key)) seen.redrawn++;
      // Below a fiber that is its own former self nothing was drawn.
      if (fiber.child !== fiber.alternate?.child) visit(fiber.child, view);
    }
  };
  // Takes the place of the hook that React DevTools installs. React calls onCommitFiberRoot after
  // a commit, with the root whose current tree is the new one.
  Object.assign(window, {
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      // React keeps this answer as the renderer's id and hands it back as the first argument of
      // the calls below.
      inject: () => 1,
      onCommitFiberUnmount() {},
      onCommitFiberRoot: (_id: number, root: { current: Fiber }) =>
        isStreaming() && visit(root.current),
    },
  });
}
