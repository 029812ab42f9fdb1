import { type Extension, Prec } from "@codemirror/state";
import { Decoration, type DecorationSet, EditorView, ViewPlugin } from "@codemirror/view";
import { editorColor } from "./editor-colors.ts";

const mark = Decoration.mark({ class: "cm-restingSelection" });

function markSelection({ hasFocus, state }: EditorView): DecorationSet {
  const { empty, from, to } = state.selection.main;
  return hasFocus || empty ? Decoration.none : Decoration.set(mark.range(from, to));
}

/** The browser leaves the caret where it was when the keyboard went, whatever was selected since. */
const takeUpSelection = EditorView.domEventObservers({
  focus(_event, view) {
    // A press sets the caret itself.
    if (view.contentDOM.matches(":active")) return;
    queueMicrotask(() => view.hasFocus && view.focus());
  },
});

/** Shows what is selected while the keyboard is elsewhere; the browser draws no selection then. */
export const restingSelection: Extension = [
  takeUpSelection,
  // Other marks lie above it.
  Prec.lowest(
    ViewPlugin.define(
      (view) => ({
        decorations: markSelection(view),
        update({ focusChanged, selectionSet, docChanged }) {
          if (focusChanged || selectionSet || docChanged) this.decorations = markSelection(view);
        },
      }),
      { decorations: ({ decorations }) => decorations },
    ),
  ),
  EditorView.theme({ ".cm-restingSelection": { backgroundColor: editorColor("selection") } }),
];
