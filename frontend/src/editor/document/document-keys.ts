import { Extension } from "@tiptap/core";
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
