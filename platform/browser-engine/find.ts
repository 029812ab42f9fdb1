/*
 * Searches the text of a page across its documents and steps through the matches as if they were
 * one list. One search is kept per tab: starting marks the matches in each frame, navigating moves
 * the active one, and clearing drops the search and its marks. A search holds the frames with
 * their totals in page order, and each step turns the overall number into an index within one
 * frame.
 */
import type { PageFrame, WebContents } from "#platform/desktop/contract.ts";
import { searchPattern } from "#shared/sync/find-occurrences.ts";
import type { FindResult } from "#shared/types/browser-engine.ts";
import { type MarkedText, markText, showMatch } from "./beside/find-text.ts";
import { scriptOf } from "./beside/script-of.ts";
import type { Find } from "./contract.ts";
import type { EngineTab } from "./engine-tab.ts";
import type { EngineTabs } from "./engine-tabs.ts";

export function createFind(tabs: EngineTabs): Find {
  // Held weakly, so a search goes with its tab. A new search replaces the one before.
  const searches = new WeakMap<EngineTab, Search>();
  const start = async (page: WebContents, tab: EngineTab, query: string) => {
    const search = new Search(page, query, tab.status.navigationGeneration);
    searches.set(tab, search);
    return search.start();
  };
  return {
    start: (context, query) => tabs.onPage(context, (page, tab) => start(page, tab, query)),
    navigate: (context, forward) =>
      tabs.onPage(context, (page, tab) => {
        const search = searches.get(tab);
        if (!search) return { active: 0, total: 0 };
        // Another document knows nothing of the search.
        const isOver = search.generation !== tab.status.navigationGeneration;
        // In a new document the query is run again and the step itself is dropped: the result is
        // that of a fresh start.
        return isOver ? start(page, tab, search.query) : search.step(forward ? 1 : -1);
      }),
    clear: (context) =>
      tabs.run(context, async (tab) => {
        searches.delete(tab);
        if (tab.view) await markAll(tab.view.page, "");
      }),
  };
}

interface SearchedFrame extends MarkedText {
  frame: PageFrame;
}

/** A search goes through all documents of a page. */
class Search {
  private frames: SearchedFrame[] = [];
  /** From 1. */
  private active = 0;
  private isPdf?: true;

  constructor(
    private readonly page: WebContents,
    readonly query: string,
    readonly generation: number,
  ) {}

  async start(): Promise<FindResult> {
    const [own] = await this.page.frames();
    const type = await own?.executeJavaScript("document.contentType");
    // Nothing is marked in a PDF: the frames stay empty and the total is 0, and isPdf tells this
    // apart from a search without matches.
    if (type === "application/pdf") this.isPdf = true;
    else this.frames = await markAll(this.page, this.query);
    // Sets the number just before the match to show, as step adds 1. With first = 2 and 5 matches,
    // active becomes 2 and step makes it (2 - 1 + 1 + 5) % 5 + 1 = 3, which is index 2 counted
    // from 1. A first of -1 becomes 0 and leads to match 1.
    this.active = Math.max(0, this.frames[0]?.first ?? 0);
    return this.step(1);
  }

  async step(steps: 1 | -1): Promise<FindResult> {
    const total = this.frames.reduce((sum, frame) => sum + frame.total, 0);
    // Adding the total keeps the remainder from going negative. Back from 1 of 5 gives (1 - 1 - 1
    // + 5) % 5 + 1 = 5, and forward from 5 gives 1.
    if (total > 0) this.active = ((this.active - 1 + steps + total) % total) + 1;
    let index = this.active - 1;
    // With 3 and 2 matches and active 4, index starts at 3: the first frame gets null, index falls
    // to 0, and the second frame shows its first match. Frames without the active match are called
    // too, so that none keeps showing an earlier one.
    for (const { frame, total: found } of this.frames) {
      const isHere = index >= 0 && index < found;
      const script = scriptOf(showMatch, isHere ? index : null);
      await frame.executeJavaScript(script).catch(() => {});
      index -= found;
    }
    return { active: this.active, total, isPdf: this.isPdf };
  }
}

async function markAll(page: WebContents, query: string): Promise<SearchedFrame[]> {
  const none = { total: 0, first: -1 };
  const script = scriptOf(markText, shownPattern(query));
  const frames = await page.frames();
  return Promise.all(
    frames.map(async (frame) => {
      // A frame may go meanwhile.
      const marked = await frame.executeJavaScript(script).catch(() => null);
      // A frame that failed spreads null, which adds nothing, so it keeps a total of 0 and the
      // numbers of the others still add up.
      return { frame, ...none, ...(marked as MarkedText | null) };
    }),
  );
}

/** The source of an expression, empty for a blank query. A page shows blanks and breaks between words as one blank. */
function shownPattern(query: string): string {
  // "new  york" becomes the pattern of "new", then \s+, then that of "york". A blank query has no
  // words and gives an empty source.
  const words = query.match(/\S+/g) ?? [];
  return words.map((word) => searchPattern(word).source).join("\\s+");
}
