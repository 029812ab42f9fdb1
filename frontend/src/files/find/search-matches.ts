/*
 * Keeps the search query in the state of a CodeMirror editor and marks its matches. A dispatched
 * `setSearchQuery` changes the state field, and the view plugin sees the same effect and builds
 * its marks anew. Stepping and counting rest on the match starts of the whole document, which the
 * query remembers, while marks are sought in the visible ranges alone. An editor needs
 * `fileSearchExtensions` before its query is read, because reading a field that the state lacks
 * throws.
 */
import {
  type EditorState,
  type Extension,
  StateEffect,
  StateField,
  type Text,
} from "@codemirror/state";
import {
  Decoration,
  type DecorationSet,
  EditorView,
  ViewPlugin,
  type ViewUpdate,
} from "@codemirror/view";
import type { TextRange } from "#shared/sync/markdown/nodes.ts";
import { TextSearch } from "./text-search.ts";

export const SearchMatchColors = {
  MATCH_BACKGROUND: "rgba(250, 204, 21, 0.36)",
  MATCH_OUTLINE: "rgba(250, 204, 21, 0.78)",
  ACTIVE_BACKGROUND: "rgba(56, 189, 248, 0.82)",
  ACTIVE_OUTLINE: "rgba(125, 211, 252, 1)",
};

export class SearchQuery extends TextSearch {
  /** All matches of one document, since a search goes through them step by step. */
  private found: { doc: Text; starts: readonly number[] } | null = null;

  /** Where each match starts, in their order. */
  startsIn(doc: Text): readonly number[] {
    // CodeMirror documents are immutable, so another object means that the text may have changed
    // and the same object that the starts still hold. Only the latest document is remembered.
    if (this.found?.doc !== doc) this.found = { doc, starts: this.search(textOf(doc)) };
    return this.found.starts;
  }

  endIn(doc: Text, start: number): number {
    return this.endOf(textOf(doc), start);
  }

  /** The matches of one part alone. */
  matchesWithin(doc: Text, from: number, to: number): TextRange[] {
    // Places are found within the slice and moved by `from`: a hit at 5 in a slice from 100 starts
    // at 105.
    const text = doc.sliceString(from, to);
    return this.search(text).map((start) => ({
      start: from + start,
      end: from + this.endOf(text, start),
    }));
  }
}

/**
 * Shared by all queries, so typing in the find bar does not join the whole document into a string
 * each time. Weak keys let a string go together with its document.
 */
const texts = new WeakMap<Text, string>();

function textOf(doc: Text): string {
  const text = texts.get(doc) ?? doc.toString();
  texts.set(doc, text);
  return text;
}

export const setSearchQuery = StateEffect.define<SearchQuery>();

const searchQueryField = StateField.define<SearchQuery>({
  create: () => new SearchQuery(""),
  // The last query set in a transaction wins. Without one the same object is returned, and its
  // remembered matches stay with it.
  update: (query, { effects }) =>
    effects.reduce((last, effect) => (effect.is(setSearchQuery) ? effect.value : last), query),
});

export function searchQueryOf(state: EditorState): SearchQuery {
  return state.field(searchQueryField);
}

/** The number of the match that is selected or follows the selection, counted from 1, and of all. */
export function countSearchMatches({ state }: EditorView, query: SearchQuery) {
  const starts = query.startsIn(state.doc);
  if (starts.length === 0) return { active: 0, total: 0 };
  // With starts 0, 4, 9 and 14 and a selection from 4, the index is 1 and the result "2 of 4".
  // From 15 on the index is 4, past the end, and counting begins again at 1.
  const next = firstFrom(starts, state.selection.main.from);
  return { active: next < starts.length ? next + 1 : 1, total: starts.length };
}

/** The place in an ascending list of the first number that is not below `least`. */
export function firstFrom(numbers: readonly number[], least: number): number {
  // Halves the range until it is empty. For 5 in [0, 4, 9, 14], 9 moves `high` to 2 and 4 moves
  // `low` to 2, so the answer is 2. If all numbers are lower, the answer is the length of the
  // list, which callers have to wrap or check.
  let low = 0;
  let high = numbers.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((numbers[middle] as number) < least) low = middle + 1;
    else high = middle;
  }
  return low;
}

const match = Decoration.mark({ class: "cm-searchMatch" });
const selectedMatch = Decoration.mark({ class: "cm-searchMatch cm-searchMatch-selected" });

/** Marks the matches in the visible part of the text. */
const SearchMatchHighlighter = ViewPlugin.fromClass(
  class {
    decorations: DecorationSet;

    constructor(view: EditorView) {
      this.decorations = markMatches(view);
    }

    update({ view, docChanged, selectionSet, viewportChanged, transactions }: ViewUpdate) {
      // A query can arrive in a transaction that changes neither text nor selection, so its effect
      // has to be looked for.
      const isNewQuery = transactions.some(({ effects }) =>
        effects.some((effect) => effect.is(setSearchQuery)),
      );
      if (docChanged || selectionSet || viewportChanged || isNewQuery) {
        this.decorations = markMatches(view);
      }
    }
  },
  { decorations: ({ decorations }) => decorations },
);

function markMatches({ state, visibleRanges }: EditorView): DecorationSet {
  const query = searchQueryOf(state);
  if (!query.text) return Decoration.none;
  // Only a selection that covers a match exactly marks it as selected; a cursor inside it does
  // not.
  const isSelected = ({ start, end }: TextRange) =>
    state.selection.ranges.some(({ from, to }) => from === start && to === end);
  // `Decoration.set` expects its ranges in order unless told to sort. The visible ranges ascend,
  // and so do the matches within each.
  return Decoration.set(
    visibleRanges
      .flatMap(({ from, to }) => query.matchesWithin(state.doc, from, to))
      .map((found) => (isSelected(found) ? selectedMatch : match).range(found.start, found.end)),
  );
}

/**
 * A selected match has both classes: it keeps the rounded corners of the first rule and takes its
 * colours from the second.
 */
const matchTheme = EditorView.theme({
  ".cm-searchMatch": {
    backgroundColor: SearchMatchColors.MATCH_BACKGROUND,
    outline: `1px solid ${SearchMatchColors.MATCH_OUTLINE}`,
    borderRadius: "2px",
  },
  ".cm-searchMatch-selected": {
    backgroundColor: SearchMatchColors.ACTIVE_BACKGROUND,
    outline: `1px solid ${SearchMatchColors.ACTIVE_OUTLINE}`,
  },
});

export const fileSearchExtensions: readonly Extension[] = [
  searchQueryField,
  SearchMatchHighlighter,
  matchTheme,
];
