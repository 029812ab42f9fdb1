/*
 * Measures three costs of an agent's file changes, all in one page and one after the other:
 * opening a long edit in the transcript, asking the index of changes about one message, and
 * computing diffs of large files. The first goes through the interface with a played reply; the
 * other two call the page's runtime directly with made-up paths. Each figure rests on medians, so
 * a single slow round does not decide it.
 */
import type { Page } from "playwright-core";
import { testChangePath } from "#shared/runtime/conversation/changes/testing.ts";
import type { TurnChangePath } from "#shared/runtime/conversation/changes/turn-change.ts";
import type {} from "#shared/runtime/platforms/page-runtime.ts";
import {
  button,
  openActivity,
  openMainThread,
  play,
  waitForSavedReply,
} from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { sourceLines } from "./code-editor.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { median } from "./meters/median.ts";

/** What the agent's file changes cost in a full space, and in large files. */
export async function measureChanges(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  const page = await profile.context.newPage();
  await openMainThread(page);
  const figures = [
    {
      name: "A diff of 5,000 lines opens in the transcript",
      value: await openEditMs(page),
      limit: 100,
      unit: " ms",
    },
    {
      name: "Changes of a message, 10,000 paths to 100",
      value: await queryRatio(page),
      limit: 1.2,
    },
    {
      name: "The longest task of a diff of files of 1 MB",
      value: await slowestDiffMs(page),
      limit: 50,
      unit: " ms",
    },
  ];
  await profile.close();
  return figures;
}

async function openEditMs(page: Page): Promise<number> {
  const input = { action: "write", path: "long.ts", content: "let a = 1;\n".repeat(5000) };
  const steps = [{ thinking: "Writing." }, { tool: "fs", input }, { text: "Done." }];
  await play(page, ...steps);
  await waitForSavedReply(page);
  await openActivity(page);
  // Opens the entry of the edit, which then offers the "Show more" that is timed below.
  await page.getByRole("button", { name: "Wrote long.ts (new)" }).press("Enter");
  const times: number[] = [];
  while (times.length < 5) {
    const ms = await button(page, "Show more").evaluate(async (toggle: HTMLElement) => {
      const startedAt = performance.now();
      toggle.click();
      // The timeout is set within the frame's callback, so it fires after that frame was laid out
      // and painted. The time thus includes the drawing and not just the click handler.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      return performance.now() - startedAt;
    });
    times.push(ms);
    // Folds the diff again outside the measured time, so that the next round has something to
    // open.
    await button(page, "Show less").click();
  }
  return median(times);
}

async function queryRatio(page: Page): Promise<number> {
  // Five paths go to each message, so "reply-7" has the indexes 35 to 39 in both lists. The
  // answers are equally large, and only the number of other paths differs.
  const pathsOf = (length: number) =>
    Array.from({ length }, (_, index) =>
      testChangePath(`${index}.txt`, { messageId: `reply-${Math.floor(index / 5)}` }),
    );
  // The lists stay in the page behind a handle, so they are sent over once and not within the
  // timed rounds.
  const lists = await page.evaluateHandle((both) => both, [pathsOf(100), pathsOf(10_000)]);
  const ratios = await lists.evaluate(async (both) => {
    const changes = window.__TOVANE_RUNTIME__?.changes;
    const msWith = async (paths: TurnChangePath[] = []) => {
      changes?.index.setPaths(paths);
      // What the delivery has left to be collected is not the cost of a question.
      await new Promise((resolve) => setTimeout(resolve, 100));
      const startedAt = performance.now();
      for (let round = 0; round < 3000; round++) {
        changes?.messageChangesFooter("reply-7");
        changes?.messageReviewRows("reply-7");
        changes?.hasRestorablePathsForMessage("reply-7");
        changes?.isMessageCheckpointExpired("reply-7");
      }
      return performance.now() - startedAt;
    };
    // In turns, so that whatever else the machine does hits both.
    const ratios: number[] = [];
    // The large list is timed first and divided by the small one: 66 ms to 60 ms gives 1.1. Were
    // the cost to grow with the number of paths, the ratio would go towards 100.
    while (ratios.length < 15) ratios.push((await msWith(both[1])) / (await msWith(both[0])));
    return ratios;
  });
  return median(ratios);
}

async function slowestDiffMs(page: Page): Promise<number> {
  const lines = sourceLines(18_000);
  // From little to total change: one line, every third line, the same lines in reverse, no line in
  // common, and an emptied file.
  const newerTexts = [
    lines.with(9000, "one line"),
    lines.map((line, index) => (index % 3 ? line : `${line} // every third`)),
    lines.toReversed(),
    sourceLines(18_000, "other"),
    [],
  ];
  const times: number[] = [];
  for (const newer of newerTexts) {
    const texts = { before: lines.join("\n"), after: newer.join("\n") };
    // times.length numbers the pair of texts, so "2-0.ts" is the first round of the third pair. No
    // path occurs twice, and each diff is asked for under a new one.
    const rows = [0, 1, 2].map((round) => testChangePath(`${times.length}-${round}.ts`));
    times.push(median(await page.evaluate(diffTimes, { texts, rows })));
  }
  // The median evens out the three rounds of a pair, while the maximum lets the worst pair decide.
  return Math.max(...times);
}

/** Runs in the page; answers for each row the longest time in which no other task could run. */
async function diffTimes({
  texts,
  rows,
}: {
  texts: Record<"before" | "after", string>;
  rows: TurnChangePath[];
}) {
  // Playwright sends this function to the page as source, so it can use only its argument and what
  // the page has.
  const changes = window.__TOVANE_RUNTIME__?.changes;
  if (!changes) throw new Error("The page has no runtime");
  // Hands out the given texts in place of stored snapshots, so that fetching has no part in the
  // time. Each call puts its own pair here.
  changes.service.readSnapshot = async (_change, _path, version) =>
    new TextEncoder().encode(texts[version]);
  const times: number[] = [];
  for (const row of rows) {
    const { port1, port2 } = new MessageChannel();
    let longest = 0;
    let lastAt = performance.now();
    // Each message to the port causes the next, so ticks follow closely while the thread is free.
    // If they come at 0, 1 and 41 ms, something held the thread for 40 ms. Nested timers would be
    // too coarse, as browsers delay them by at least 4 ms.
    const tick = () => {
      longest = Math.max(longest, performance.now() - lastAt);
      lastAt = performance.now();
      port2.postMessage(null);
    };
    port1.onmessage = tick;
    tick();
    if (!(await changes.diffs.get(row))) throw new Error("There is no diff");
    // Counts the stretch since the last message too, which may have ended only with the diff
    // itself.
    tick();
    port1.close();
    times.push(longest);
  }
  return times;
}
