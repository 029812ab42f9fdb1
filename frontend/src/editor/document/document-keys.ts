import { Extension } from "@tiptap/core";
import type { EditorView } from "@tiptap/pm/view";
import type { CurrentDocumentProps } from "./document-props.ts";

export const documentKeys = (props: CurrentDocumentProps) =>
  Extension.create({
    name: "documentKeys",
    priority: 1100,
    addKeyboardShortcuts() {
      const { editor } = this;
      return {
        "Mod-s": () => {
          props().onSave?.();
          return true;
        },
        // The cell of a table has one paragraph.
        Enter: () => editor.isActive("table") && editor.commands.setHardBreak(),
      };
    },
  });

/**
 * Takes the first letter of an empty line from the browser. That may leave the caret before the letter when the key comes
 * right behind Enter, as keys do that had to wait for a busy page.
 */
export function typeInEmptyLine(view: EditorView, { charCode }: KeyboardEvent): boolean {
  const { $from, empty } = view.state.selection;
  if (!empty || !$from.parent.isTextblock || $from.parent.childCount > 0) return false;
  const letter = String.fromCharCode(charCode);
  if (/[\r\n]/.test(letter)) return false;
  const insert = () => view.state.tr.insertText(letter).scrollIntoView();
  const isHandled = view.someProp("handleTextInput", (handle) =>
    handle(view, $from.pos, $from.pos, letter, insert),
  );
  if (!isHandled) view.dispatch(insert());
  return true;
}
