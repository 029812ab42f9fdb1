import { Slice } from "@tiptap/pm/model";
import type { EditorProps } from "@tiptap/pm/view";
import { mentionFragmentFromText } from "../extensions/paste-handler.ts";
import { readMarkdown } from "./markdown/read-markdown.ts";

const hasMention = (slice: Slice) => {
  let found = false;
  slice.content.descendants((node) => {
    found ||= node.type.name === "mention";
  });
  return found;
};

/** One line comes without its formatting, several as the blocks that they are. */
export const documentPaste: Pick<EditorProps, "handlePaste" | "clipboardTextParser"> = {
  handlePaste(view, { clipboardData }) {
    const { tr, schema, selection } = view.state;
    const text = clipboardData?.getData("text/plain") ?? "";
    if (!text || selection.$from.parent.type.spec.code) return false;
    const slice = new Slice(mentionFragmentFromText(text, schema), 0, 0);
    if (hasMention(slice)) tr.replaceSelection(slice);
    else if (/[\r\n]/.test(text)) return false;
    else tr.insertText(text);
    view.dispatch(tr.scrollIntoView());
    return true;
  },
  clipboardTextParser: (text, { doc }) =>
    Slice.maxOpen(readMarkdown(doc.type.schema, text).doc.content),
};
