/*
 * Gives the editor its look, from two parts that are bundled into one extension. A highlight style
 * colours the syntax tags that a parser assigns, and a theme colours the surface, caret, selection
 * and gutters. Both ask `editorColor` for a colour by its role, so a new shade belongs in the
 * palette and not here.
 */
import { HighlightStyle, syntaxHighlighting } from "@codemirror/language";
import type { Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { tags } from "@lezer/highlight";
import { editorColor } from "./editor-colors.ts";

/**
 * The most specific tag decides, not the order of entries: a called name takes the function colour
 * although `tags.variableName` has an entry too. A tag without an entry falls back to its parent,
 * as a line comment does to `tags.comment`. The entries without a colour change only the shape of
 * the text.
 */
export const editorHighlightStyle = HighlightStyle.define([
  {
    color: editorColor("keyword"),
    tag: [tags.keyword, tags.operatorKeyword, tags.bool, tags.null, tags.self, tags.link],
  },
  { color: editorColor("control"), tag: [tags.controlKeyword, tags.moduleKeyword] },
  { color: editorColor("string"), tag: [tags.string, tags.attributeValue, tags.monospace] },
  { color: editorColor("regexp"), tag: tags.regexp },
  { color: editorColor("number"), tag: tags.number },
  { color: editorColor("comment"), fontStyle: "italic", tag: tags.comment },
  { color: editorColor("comment"), tag: tags.quote },
  {
    color: editorColor("function"),
    tag: [tags.function(tags.variableName), tags.function(tags.propertyName)],
  },
  { color: editorColor("variable"), tag: [tags.variableName, tags.labelName] },
  { color: editorColor("property"), tag: tags.propertyName },
  { color: editorColor("type"), tag: [tags.typeName, tags.namespace] },
  { color: editorColor("class"), tag: tags.className },
  { color: editorColor("operator"), tag: tags.operator },
  {
    color: editorColor("punctuation"),
    tag: [tags.punctuation, tags.processingInstruction, tags.contentSeparator],
  },
  { color: editorColor("tag"), tag: tags.tagName },
  { color: editorColor("attribute"), tag: tags.attributeName },
  { color: editorColor("foreground"), tag: tags.angleBracket },
  { color: editorColor("foreground"), fontWeight: "bold", tag: tags.heading },
  { color: editorColor("url"), tag: tags.url },
  { fontStyle: "italic", tag: tags.emphasis },
  { fontWeight: "bold", tag: tags.strong },
  { textDecoration: "line-through", tag: tags.strikethrough },
]);

/**
 * `&` stands for the editor's outer element. The active line's gutter cell is transparent to
 * override CodeMirror's default tint, so there only the colour of the number tells the line.
 */
const editorTheme = EditorView.theme({
  "&": { color: editorColor("foreground"), backgroundColor: editorColor("background") },
  ".cm-content": { caretColor: editorColor("cursor") },
  ".cm-cursor, .cm-dropCursor": { borderLeft: `2px solid ${editorColor("cursor")}` },
  ".cm-content ::selection": { backgroundColor: editorColor("selection") },
  ".cm-activeLine": { backgroundColor: editorColor("activeLine") },
  ".cm-gutters": {
    color: editorColor("lineNumber"),
    backgroundColor: editorColor("background"),
    border: "none",
  },
  ".cm-activeLineGutter": {
    color: editorColor("lineNumberActive"),
    backgroundColor: "transparent",
  },
  ".cm-lineNumbers .cm-gutterElement": { padding: "0 12px 0 16px" },
});

/** Serves both themes: its colours follow the page, and a running editor is not told of a switch. */
export const editorAppearance: Extension = [editorTheme, syntaxHighlighting(editorHighlightStyle)];
