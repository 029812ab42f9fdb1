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

/** Attributes that the clipboard doesn't keep. */
const hiddenAttributes = ["source", "comparison", "sign", "step", "start", "isStarted", "isBare"];

const shownPart = (slice: Slice) =>
  JSON.stringify(slice, (name, value) => (hiddenAttributes.includes(name) ? undefined : value));

/** What was last copied in a document, so that it is written in its new place as it was in the old one. */
let copied: Slice | null = null;

/** One line comes without its formatting, several as the blocks that they are. */
export const documentPaste: Pick<
  EditorProps,
  "handlePaste" | "clipboardTextParser" | "transformCopied" | "transformPasted"
> = {
  transformCopied(slice) {
    copied = slice;
    return slice;
  },
  transformPasted(slice, { state }) {
    if (!copied || shownPart(copied) !== shownPart(slice)) return slice;
    // It may come from another document, whose types are its own.
    return Slice.fromJSON(state.schema, copied.toJSON());
  },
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
