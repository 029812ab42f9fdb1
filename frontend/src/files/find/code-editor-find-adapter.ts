import { EditorSelection, type SelectionRange } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import type { FindBarStore, FindDriver } from "#shared/runtime/workspace/find/find-bar-store.ts";
import {
  countSearchMatches,
  firstFrom,
  SearchQuery,
  searchQueryOf,
  setSearchQuery,
} from "./search-matches.ts";

/** So much stays free around a match, for the find bar lies above the text. */
const marginPx = 56;

/** Searches the text of a code editor for the find bar of its tab. */
export class CodeEditorFindAdapter implements FindDriver {
  constructor(
    private readonly view: EditorView,
    private readonly tab: { readonly find: FindBarStore },
  ) {}

  /** A longer query stays at its match while that still fits. */
  setQuery(text: string) {
    const query = new SearchQuery(text);
    this.view.dispatch({ effects: setSearchQuery.of(query) });
    this.select((starts, { from }) => firstFrom(starts, from));
  }

  next() {
    this.select((starts, { from, to }) => firstFrom(starts, to > from ? from + 1 : from));
  }

  prev() {
    this.select((starts, { from }) => firstFrom(starts, from) - 1);
  }

  stop() {
    this.view.dispatch({ effects: setSearchQuery.of(new SearchQuery("")) });
    this.tab.find.applyResult(0, 0, true);
  }

  /** Behind the last match follows the first. */
  private select(choose: (starts: readonly number[], selected: SelectionRange) => number) {
    const { state } = this.view;
    const query = searchQueryOf(state);
    const starts = query.startsIn(state.doc);
    const start = starts.at(choose(starts, state.selection.main) % (starts.length || 1));
    if (start !== undefined) {
      const match = EditorSelection.range(start, query.endIn(state.doc, start));
      this.view.dispatch({
        selection: match,
        effects: EditorView.scrollIntoView(match, { yMargin: marginPx }),
        userEvent: "select.search",
      });
    }
    const { active, total } = countSearchMatches(this.view, query);
    this.tab.find.applyResult(active, total, true);
  }
}
