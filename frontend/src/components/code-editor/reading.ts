import { EditorState, type Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";

/**
 * A text that nobody edits. It can have the keyboard, so that it can be read to its end, selected and copied without a
 * mouse. It has no caret: in a "textbox" screen readers would leave the arrow keys to it, and say nothing.
 */
export const reading: Extension = [
  EditorState.readOnly.of(true),
  EditorView.editable.of(false),
  EditorView.contentAttributes.of({ tabindex: "0", role: "document" }),
];
