import type { PageFrame, WebContents } from "#platform/desktop/contract.ts";
import { atMost } from "./at-most.ts";
import { staysOnMove, wouldLoseText } from "./beside/page-scripts.ts";
import { scriptOf } from "./beside/script-of.ts";
import { isConnected } from "./connections.ts";

/** A page that stands still for so long can't say whether it would lose something. */
const questionMs = 3000;

/** Whoever goes back while a page still loads, or before pressing anything there, has hardly written there, and waits. */
const unusedMs = 500;

/** An advertisement may be busy for as long as it shows. */
const embeddedMs = 1000;

/** Whether the page would lose something that was typed there. Null when its own document does not answer. */
export function asksInTime(
  page: WebContents,
  { comesBack, ignoresCalls }: { comesBack: boolean; ignoresCalls: boolean },
): Promise<boolean | null> {
  const other = ignoresCalls ? undefined : () => isConnected(page);
  return atMost(questionMs, isLost(page.frames(), comesBack, other));
}

/**
 * The same for a user who waits to go on, by so many steps: embedded documents in which nobody has worked are left alone.
 */
export function asksAtOnce(page: WebContents, steps: number): Promise<boolean | null> {
  const limitMs = page.isLoading() || !page.isUsed() ? unusedMs : questionMs;
  return atMost(limitMs, isLostByMove(page, steps));
}

async function isLostByMove(page: WebContents, steps: number): Promise<boolean> {
  const frames = page.usedFrames();
  const [own] = await frames.catch(() => []);
  // A site may hide itself once it is asked, as it will be gone then.
  const stays = await own?.executeJavaScript(scriptOf(staysOnMove, steps)).catch(() => false);
  return !stays && isLost(frames, false);
}

/** The first document that would lose something settles it. */
async function isLost(
  frames: Promise<PageFrame[]>,
  comesBack: boolean,
  other?: () => Promise<boolean>,
): Promise<boolean> {
  const script = scriptOf(wouldLoseText, comesBack);
  try {
    const [own, ...embedded] = await frames;
    const answers = embedded.map((frame) => atMost(embeddedMs, frame.executeJavaScript(script)));
    if (own) answers.push(own.executeJavaScript(script));
    if (other) answers.push(other());
    const agreed = answers.map(async (answer) => {
      if (!(await answer)) throw new Error("Nothing would be lost");
      return true;
    });
    return await Promise.any(agreed);
  } catch {
    return false;
  }
}
