import { language } from "@codemirror/language";
import {
  type ChangeDesc,
  type EditorState,
  type Extension,
  type Range,
  StateEffect,
  StateField,
  type Text,
} from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView } from "@codemirror/view";
import type { EditHunk, PendingFileEdit } from "#shared/diff/edit-hunk.ts";
import { RemovedBlockWidget } from "./removed-block.ts";

export interface MarkedHunk {
  /** Names its marks, among all that the editor has. */
  id: string;
  hunk: EditHunk;
  /** Whose change it is, where somebody may ask. */
  edit?: PendingFileEdit;
}

/** A change, and the lines of the editor's text at which it stands. */
export interface PlacedHunk extends MarkedHunk {
  /** Where the first line begins. */
  from: number;
  /** Where the last added line ends; null when none of them is there. */
  to: number | null;
}

export const placeHunks = StateEffect.define<readonly PlacedHunk[]>();
/** The change under the pointer, or none. */
export const pointAtHunk = StateEffect.define<string | null>();

interface Marks {
  hunks: readonly PlacedHunk[];
  pointedId: string | null;
  removedBlocks: DecorationSet;
}

const marksTheme = EditorView.theme({
  // A shadow in place of a border, so that marked lines begin where all others do.
  ".cm-diff-added-line": {
    backgroundColor: "rgba(35, 134, 54, 0.15)",
    boxShadow: "inset 3px 0 rgba(35, 134, 54, 0.6)",
  },
  ".cm-diff-added-line.cm-diff-hunk-active": { backgroundColor: "rgba(35, 134, 54, 0.22)" },
  ".cm-diff-removed-block": {
    backgroundColor: "rgba(218, 54, 51, 0.12)",
    boxShadow: "inset 3px 0 rgba(218, 54, 51, 0.5)",
  },
  ".cm-diff-hunk-active .cm-diff-removed-block": { backgroundColor: "rgba(218, 54, 51, 0.18)" },
  ".cm-diff-removed-line": { minHeight: "1.5em", padding: "0 2px 0 6px" },
});

/** Marks added lines green, and shows removed ones above them in red. Whatever is typed moves the marks. */
export const hunkMarks = StateField.define<Marks>({
  create: () => ({ hunks: [], pointedId: null, removedBlocks: Decoration.none }),
  update(value, { changes, docChanged, effects, startState, state }) {
    let { hunks, pointedId } = value;
    if (docChanged && hunks.length > 0) hunks = hunks.map((hunk) => movedHunk(hunk, changes));
    for (const effect of effects) {
      if (effect.is(placeHunks)) hunks = effect.value;
      if (effect.is(pointAtHunk)) pointedId = effect.value;
    }
    const hasNewParser = startState.facet(language) !== state.facet(language);
    if (hunks === value.hunks && pointedId === value.pointedId && !hasNewParser) return value;
    return { hunks, pointedId, removedBlocks: markRemovedLines(state, hunks, pointedId) };
  },
  provide: (field) => [
    EditorView.decorations.from(field, ({ removedBlocks }) => removedBlocks),
    EditorView.decorations.of(markAddedLines),
    marksTheme,
  ],
});

/** For a text that does not change: each hunk stands exactly at its `start`. */
export function diffOverlayExtensions(hunks: readonly EditHunk[]): Extension {
  return hunkMarks.init((state) => {
    const placed = hunks.map((hunk, index) =>
      placeHunk(state.doc, { id: `${index}`, hunk }, hunk.start),
    );
    return { hunks: placed, pointedId: null, removedBlocks: markRemovedLines(state, placed, null) };
  });
}

export function placeHunk(
  doc: Text,
  marked: MarkedHunk,
  start: number,
  hasAddedLines = marked.hunk.insertText !== "",
): PlacedHunk {
  const from = doc.lineAt(Math.min(start, doc.length)).from;
  if (!hasAddedLines || start >= doc.length) return { ...marked, from, to: null };
  const end = Math.min(start + marked.hunk.insertText.length - 1, doc.length);
  return { ...marked, from, to: doc.lineAt(end).to };
}

function movedHunk(placed: PlacedHunk, changes: ChangeDesc): PlacedHunk {
  if (placed.to === null) return { ...placed, from: changes.mapPos(placed.from, -1) };
  const from = changes.mapPos(placed.from, 1);
  const to = Math.max(from, changes.mapPos(placed.to, -1));
  const isDeleted = from === to && placed.from < placed.to;
  return { ...placed, from, to: isDeleted ? null : to };
}

function markRemovedLines(
  state: EditorState,
  hunks: readonly PlacedHunk[],
  pointedId: string | null,
): DecorationSet {
  const blocks = hunks.flatMap(({ id, hunk: { removedText }, from }) => {
    if (!removedText) return [];
    const widget = new RemovedBlockWidget(removedText, state.facet(language), id, id === pointedId);
    return Decoration.widget({ widget, block: true, side: -1 }).range(state.doc.lineAt(from).from);
  });
  return Decoration.set(blocks, true);
}

/** Added lines in view alone, since all lines of a file may be new. */
function markAddedLines({ state, viewport }: EditorView): DecorationSet {
  const { hunks, pointedId } = state.field(hunkMarks);
  const lines: Range<Decoration>[] = [];
  for (const { id, from, to } of hunks) {
    if (to === null || to < viewport.from || from > viewport.to) continue;
    const activeClass = id === pointedId ? " cm-diff-hunk-active" : "";
    const mark = Decoration.line({
      class: `cm-diff-added-line${activeClass}`,
      attributes: { "data-hunk-id": id, role: "insertion" },
    });
    const end = Math.min(to, viewport.to);
    for (let place = Math.max(from, viewport.from); place <= end; ) {
      const line = state.doc.lineAt(place);
      lines.push(mark.range(line.from));
      place = line.to + 1;
    }
  }
  return Decoration.set(lines, true);
}
