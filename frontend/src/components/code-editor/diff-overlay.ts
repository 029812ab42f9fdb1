import { language } from "@codemirror/language";
import {
  type EditorState,
  type Extension,
  type Range,
  StateEffect,
  StateField,
} from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView } from "@codemirror/view";
import type { EditHunk } from "#shared/diff/edit-hunk.ts";
import { RemovedBlockWidget } from "./removed-block.ts";

/** A change of one file, to be marked in its text. */
export interface PendingFileEdit {
  fileEditId: string;
  /** Empty when no thread has made it. */
  threadId: string;
  /** Each is drawn at its `start`, which is an offset in the editor's text. */
  hunks: readonly EditHunk[];
  status: "pending";
}

/** Ignored for an edit that is marked already. */
export const addFileEdit = StateEffect.define<PendingFileEdit>();

interface FileEdits {
  edits: readonly PendingFileEdit[];
  decorations: DecorationSet;
}

export const fileEditsField = StateField.define<FileEdits>({
  create: () => ({ edits: [], decorations: Decoration.none }),
  update(value, { effects, docChanged, startState, state }) {
    let { edits } = value;
    for (const effect of effects) {
      if (!effect.is(addFileEdit)) continue;
      const isKnown = edits.some(({ fileEditId }) => fileEditId === effect.value.fileEditId);
      if (!isKnown) edits = [...edits, effect.value];
    }
    const hasNewParser = startState.facet(language) !== state.facet(language);
    if (edits === value.edits && !docChanged && !hasNewParser) return value;
    return { edits, decorations: buildEditDecorations(state, edits) };
  },
  provide: (field) => EditorView.decorations.from(field, ({ decorations }) => decorations),
});

const marksTheme = EditorView.theme({
  // A shadow in place of a border, so that marked lines begin where all others do.
  ".cm-diff-added-line": {
    backgroundColor: "rgba(35, 134, 54, 0.15)",
    boxShadow: "inset 3px 0 rgba(35, 134, 54, 0.6)",
  },
  ".cm-diff-removed-block": {
    backgroundColor: "rgba(218, 54, 51, 0.12)",
    boxShadow: "inset 3px 0 rgba(218, 54, 51, 0.5)",
  },
  ".cm-diff-removed-line": { minHeight: "1.5em", padding: "0 2px 0 6px" },
});

/** Marks added lines green, and shows removed ones above them in red. For a text that is not edited. */
export function diffOverlayExtensions(): Extension {
  return [fileEditsField, marksTheme];
}

function buildEditDecorations(state: EditorState, edits: readonly PendingFileEdit[]) {
  const { doc } = state;
  const lineAt = (offset: number) => doc.lineAt(Math.min(offset, doc.length));
  const ranges: Range<Decoration>[] = [];
  for (const { fileEditId, threadId, hunks } of edits) {
    const attributes = { "data-file-edit-id": fileEditId, "data-thread-id": threadId };
    const added = Decoration.line({ class: "cm-diff-added-line", attributes });
    for (const { start, insertText, removedText } of hunks) {
      const first = lineAt(start);
      if (removedText) {
        const widget = new RemovedBlockWidget(removedText, state.facet(language), attributes);
        ranges.push(Decoration.widget({ widget, block: true, side: -1 }).range(first.from));
      }
      if (!insertText || start >= doc.length) continue;
      const last = lineAt(start + insertText.length - 1);
      for (let number = first.number; number <= last.number; number++) {
        ranges.push(added.range(doc.line(number).from));
      }
    }
  }
  return Decoration.set(ranges, true);
}
