import { Slice } from "@tiptap/pm/model";
import type { EditorProps } from "@tiptap/pm/view";
import { mentionFragmentFromText } from "../extensions/paste-handler.ts";
import { type DocumentFiles, writtenOutPictures } from "./document-files.ts";
import { readPastedText } from "./pasted-text.ts";
import { kindOfText } from "./text-kind.ts";

const hasMention = (slice: Slice) => {
  let found = false;
  slice.content.descendants((node) => {
    found ||= node.type.name === "mention";
  });
  return found;
};

/** Attributes that the clipboard doesn't keep. */
const hiddenAttributes = [
  "source",
  "comparison",
  "sign",
  "step",
  "start",
  "isStarted",
  "isBare",
  "isIndented",
  "isInner",
  "reference",
];

const shownPart = (slice: Slice) =>
  JSON.stringify(slice, (name, value) => (hiddenAttributes.includes(name) ? undefined : value));

/** What was last copied in a document, so that it is written in its new place as it was in the old one. */
let copied: Slice | null = null;

/** One line comes without its formatting, several as the blocks that they are. Files come to lie beside the document. */
export const documentPaste = (
  files: () => DocumentFiles,
): Pick<
  EditorProps,
  "handleDrop" | "handlePaste" | "clipboardTextParser" | "transformCopied" | "transformPasted"
> => ({
  transformCopied(slice) {
    copied = slice;
    return slice;
  },
  transformPasted(slice, { state }) {
    if (!copied || shownPart(copied) !== shownPart(slice)) return slice;
    // It may come from another document, whose types are its own.
    return Slice.fromJSON(state.schema, copied.toJSON());
  },
  handlePaste(view, { clipboardData }, pasted) {
    if (takeFiles(files(), clipboardData)) return true;
    const { tr, schema, selection } = view.state;
    const text = clipboardData?.getData("text/plain") ?? "";
    if (selection.$from.parent.type.spec.code) return false;
    if (writtenOutPictures(pasted).size > 0) {
      void files().insertWithPictures(pasted);
      return true;
    }
    const slice = new Slice(mentionFragmentFromText(text, schema), 0, 0);
    if (hasMention(slice)) tr.replaceSelection(slice);
    else if (text && !/[\r\n]/.test(text)) tr.insertText(text);
    else if (isFromCodeEditor(clipboardData)) tr.replaceSelection(readPastedText(schema, text));
    else return false;
    view.dispatch(tr.scrollIntoView());
    return true;
  },
  handleDrop(view, { dataTransfer, clientX, clientY }) {
    // A browser gives a picture of the page as a file, too.
    if (view.dragging) return false;
    const place = view.posAtCoords({ left: clientX, top: clientY });
    return takeFiles(files(), dataTransfer, place?.pos);
  },
  clipboardTextParser: (text, { doc }, isPlain) => {
    const kind = kindOfText(text);
    return readPastedText(doc.type.schema, text, isPlain && kind === "markdown" ? "words" : kind);
  },
});

/** Its markup says how the text was coloured, and makes a paragraph of each line. */
function isFromCodeEditor(data: DataTransfer | null): boolean {
  const markup = new DOMParser().parseFromString(data?.getData("text/html") ?? "", "text/html");
  const [first] = markup.body.children;
  return first instanceof HTMLDivElement && first.style.whiteSpace.startsWith("pre");
}

/**
 * Answers whether files were all there was. Programs also give a picture of what they give as text, and a browser the
 * markup of a picture.
 */
function takeFiles(files: DocumentFiles, data: DataTransfer | null, position?: number): boolean {
  const given = [...(data?.files ?? [])];
  if (!data || given.length === 0) return false;
  const markup = new DOMParser().parseFromString(data.getData("text/html"), "text/html");
  if (markup.body.textContent.trim()) return false;
  const place = position === undefined ? undefined : { from: position, to: position };
  if (files.canTake) void files.insert(given, place);
  return true;
}
