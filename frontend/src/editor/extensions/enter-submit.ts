import { Extension } from "@tiptap/core";
import { type Command, Plugin, TextSelection } from "@tiptap/pm/state";
import { isMacPlatform } from "#shared/runtime/ground/shortcuts/mac-platform.ts";
import type { CurrentProps } from "../field.ts";
import { answerOwnerKey } from "../field-keys.ts";

/** The keys that make an editor a field for messages. */
export function enterSubmit(props: CurrentProps, syncValue: () => void) {
  return Extension.create({
    name: "enterSubmit",
    // After the "@" menu, before the editor's own keys.
    priority: 1100,
    addKeyboardShortcuts: () => ({
      "Shift-Enter": ({ editor }) => Boolean(props().compact) && editor.commands.splitBlock(),
      "Mod-Backspace": ({ editor: { view } }) =>
        isMacPlatform() && deleteToBlockStart(view.state, view.dispatch),
    }),
    addProseMirrorPlugins: () => [
      new Plugin({
        props: { handleKeyDown: (_, event) => answerOwnerKey(event, props(), syncValue) },
      }),
    ],
  });
}

export const deleteToBlockStart: Command = ({ selection, tr }, dispatch) => {
  if (!selection.empty) {
    dispatch?.(tr.deleteSelection().scrollIntoView());
    return true;
  }
  const caret = selection instanceof TextSelection ? selection.$cursor : null;
  if (!caret?.parent.isTextblock) return false;
  if (caret.parentOffset > 0) dispatch?.(tr.delete(caret.start(), caret.pos).scrollIntoView());
  return true;
};
