import type { WebContents } from "#platform/desktop/contract.ts";
import { atMost } from "./at-most.ts";
import { giveSessionBack, readSession, type SiteSession } from "./beside/page-scripts.ts";
import { scriptOf } from "./beside/script-of.ts";

/** A page that stands still has nothing to tell. */
const readingMs = 1000;

/**
 * What the sites of a tab keep there for as long as it is open, such as that the user has signed in. Chromium forgets it
 * with the page.
 */
export class SessionStorage {
  private script: string | null = null;

  /** Of the documents that the page shows. */
  async keep(page: WebContents): Promise<void> {
    const frames = (await atMost(readingMs, page.frames())) ?? [];
    const read = frames.map((frame) => frame.executeJavaScript(scriptOf(readSession)));
    const answers = read.map((each) =>
      atMost(
        readingMs,
        each.catch(() => null),
      ),
    );
    const sessions = (await Promise.all(answers)) as (SiteSession | null)[];
    const kept = sessions.filter((session) => session !== null);
    this.script = kept.length > 0 ? scriptOf(giveSessionBack, kept) : null;
    page.setOpeningScript(this.script);
  }

  /** To the page that has just been made. */
  giveBack(page: WebContents) {
    if (this.script) page.setOpeningScript(this.script);
    this.script = null;
  }
}
