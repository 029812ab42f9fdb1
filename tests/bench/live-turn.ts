/*
 * Measures what a long streamed reply costs the page that sends it and how soon a second browser
 * catches up. Both profiles sign in as the same user and get the page script, which puts its
 * functions on the window. The first page starts the reply, the second joins the same thread near
 * its end, and only then are the figures of the first awaited.
 */
import { signIn } from "#platform/service/sync/testing.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { buildPageScript } from "./meters/page-script.ts";
import type {} from "./pages/live-turn-page.ts";

/** 600 texts and 600 tool calls. */
const reply = "[mock:rate,500,120]";
/**
 * Late among the 1,200, so that the second browser has much to fetch while the reply still runs.
 */
const joinAtSegment = 1170;
/** Two for the reply. Its tool calls also fill a folder, of which the page is told and asks once a second. */
const writesPerSecond = 4;

/** What a fast and long reply costs the page that follows it, and a browser that comes late. */
export async function measureLiveTurn(url: string): Promise<Figure[]> {
  const [script] = await buildPageScript("tests/bench/pages/live-turn-page.ts", {
    format: "iife",
    codeSplitting: false,
  });
  const { spaceId } = await signIn(url, "reader");
  // Each profile has a folder of its own, so the second browser finds nothing that the first one
  // stored.
  const profiles = await Promise.all([openProfile(url), openProfile(url)]);
  try {
    const first = await profiles[0].openAs("reader");
    const second = await profiles[1].openAs("reader");
    for (const page of [first, second]) await page.evaluate(script.code);

    const threadId = crypto.randomUUID();
    // Not awaited here: the promise settles with the figures of the first page, and the second has
    // to join before that.
    const sending = first.evaluate((given) => window.benchLiveTurn.send(...given), [
      threadId,
      spaceId,
      reply,
    ] as const);
    await first.waitForFunction(
      (count) => window.benchLiveTurn.segmentCount >= count,
      joinAtSegment,
      { polling: 100, timeout: 300_000 },
    );
    const joined = await second.evaluate((given) => window.benchLiveTurn.join(...given), [
      threadId,
      joinAtSegment,
    ] as const);
    const { eventMs, transactionsPerSecond, longestTaskMs } = await sending;

    // The sort works on a copy, because the ratio below needs the first and last entries in their
    // original order.
    const median = eventMs.toSorted((a, b) => a - b)[eventMs.length >> 1] as number;
    return [
      { name: "Script for an event", value: median * 1000, limit: 100, unit: " µs" },
      {
        name: "The last 1,000 events against the first",
        value: Number(eventMs.at(-1)) / Number(eventMs[0]),
        limit: 1.2,
      },
      {
        name: "Longest task, if one took 50 ms",
        value: Math.max(longestTaskMs, joined.longestTaskMs),
        limit: 50,
        unit: " ms",
      },
      {
        name: "Local write transactions a second",
        value: transactionsPerSecond,
        limit: writesPerSecond,
      },
      { name: "A second browser has all of it", value: joined.tookMs, limit: 2000, unit: " ms" },
    ];
  } finally {
    await Promise.all(profiles.map(({ close }) => close()));
  }
}
