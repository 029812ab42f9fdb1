import { type Extension, RangeSetBuilder } from "@codemirror/state";
import { Decoration, EditorView } from "@codemirror/view";

const ownDirection = Decoration.line({ attributes: { dir: "auto" } });

/** Each line has the direction of its own text, which the caret follows. In code, a comment would leave its place. */
export const lineDirections: Extension = [
  EditorView.perLineTextDirection.of(true),
  EditorView.decorations.of(({ state, visibleRanges }) => {
    const lines = new RangeSetBuilder<Decoration>();
    for (const { from, to } of visibleRanges) {
      for (let line = state.doc.lineAt(from); ; line = state.doc.lineAt(line.to + 1)) {
        lines.add(line.from, line.from, ownDirection);
        if (line.to >= to) break;
      }
    }
    return lines.finish();
  }),
];
