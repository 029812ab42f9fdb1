import { Editor } from "@tiptap/core";
import { Document } from "@tiptap/extension-document";
import { HardBreak } from "@tiptap/extension-hard-break";
import { Paragraph } from "@tiptap/extension-paragraph";
import { Text } from "@tiptap/extension-text";
import { Placeholder, UndoRedo } from "@tiptap/extensions";
import { closeHistory } from "@tiptap/pm/history";
import { Fragment } from "@tiptap/pm/model";
import { Selection, TextSelection } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";
import { compareStructural, observable } from "mobx";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import type { Mention } from "#shared/types/mention.ts";
import { enterSubmit } from "./extensions/enter-submit.ts";
import { ghostOf, ghostSuffix } from "./extensions/ghost-suffix.ts";
import { type ChipSlot, insertMentionAt, mentionNode } from "./extensions/mention-node.ts";
import { pasteHandler } from "./extensions/paste-handler.ts";
import { type Field, isEditable, type RichTextInputProps, type TextRange } from "./field.ts";
import { isOfferedFirst } from "./field-keys.ts";
import { MentionPopup } from "./mentions/mention-popup.ts";
import { parseMessageDocument, serializeMessageDocument } from "./message-text.ts";

/** Keeps an editor's document and its owner's text the same, with no delay in either direction. */
export class MessageEditor implements Field {
  readonly chips = observable.set<ChipSlot>([], { deep: false });
  readonly popup = new MentionPopup(() => this.props);

  private readonly editor: Editor;
  /** What was last handed to the owner or taken from it; its echo is not loaded again. */
  private lastValue: string;

  constructor(private props: RichTextInputProps) {
    const current = () => this.props;
    this.lastValue = props.value;
    this.editor = new Editor({
      element: null,
      content: { type: "doc", content: parseMessageDocument(props.value) },
      editable: isEditable(props),
      enableInputRules: false,
      enablePasteRules: false,
      extensions: [
        Document,
        Paragraph,
        Text,
        HardBreak,
        UndoRedo,
        mentionNode(this.chips, this.popup),
        ghostSuffix(current),
        Placeholder.configure({ placeholder: () => this.props.placeholder ?? "" }),
        enterSubmit(current, () => this.syncValue()),
        pasteHandler(current),
      ],
      editorProps: {
        attributes: () => ({
          role: "textbox",
          "aria-multiline": "true",
          "aria-label": this.props.label ?? "",
        }),
        handleDOMEvents: { keydown: (_, event) => event.key === "Enter" && isComposingKey(event) },
        handleKeyDown: (view, event) => this.offerKey(view, event),
        // Dropped files are for the box or the page around the field.
        handleDrop: (_, event) => Boolean(event.dataTransfer?.files.length),
        clipboardTextSerializer: ({ content }) => serializeMessageDocument(content.toJSON() ?? []),
      },
      onUpdate: () => this.syncValue(),
    });
  }

  mount(element: HTMLElement) {
    this.editor.mount(element);
  }

  unmount() {
    this.editor.unmount();
  }

  update(props: RichTextInputProps) {
    const { editor, props: before } = this;
    this.props = props;
    if (props.value !== this.lastValue) this.load(props.value);
    if (isEditable(props) !== editor.isEditable) editor.setEditable(isEditable(props), false);
    if (props.placeholder !== before.placeholder || props.label !== before.label)
      editor.commands.setMeta("placeholderUpdate", true);
    if (!compareStructural(ghostOf(props), ghostOf(before))) {
      editor.commands.setMeta("ghostSuffixUpdate", true);
    }
  }

  // The editor's own `focus` command waits for a frame, in which keys would go elsewhere.
  focusEnd() {
    this.editor.view.focus();
    this.select(Selection.atEnd(this.editor.state.doc));
  }

  focusRange({ start, end }: TextRange) {
    this.editor.view.focus();
    const { doc } = this.editor.state;
    const place = (offset: number) =>
      doc.resolve(Math.min(this.parse(this.lastValue.slice(0, offset)).size, doc.content.size) - 1);
    this.select(TextSelection.between(place(start), place(end)));
  }

  blur() {
    this.editor.view.dom.blur();
  }

  syncValue() {
    const text = serializeMessageDocument(this.editor.state.doc.content.toJSON());
    if (text === this.lastValue) return;
    this.lastValue = text;
    this.props.onChange(text);
  }

  clear() {
    const { state, view } = this.editor;
    // What was typed a moment ago would go with it as one step.
    view.dispatch(closeHistory(state.tr.delete(0, state.doc.content.size)));
  }

  insertText(text: string) {
    const { view } = this.editor;
    view.focus();
    view.dispatch(view.state.tr.insertText(text).scrollIntoView());
  }

  insertMention(mention: Mention) {
    const { view } = this.editor;
    insertMentionAt(view, view.state.selection, mention);
  }

  insertMentionTrigger() {
    // The menu that it would open is there.
    if (this.popup.suggestion?.query === "") return this.editor.view.focus();
    const text = this.editor.state.selection.$from.nodeBefore?.text;
    this.insertText(!text || text.endsWith(" ") ? "@" : " @");
    this.popup.isOffered = true;
  }

  /**
   * Not a step of the user's, so neither told back nor undone. Only what differs is replaced, so a caret
   * within the text stays where it is while another window writes; one at the end stays at the end.
   */
  private load(value: string) {
    this.lastValue = value;
    const { tr, doc, selection } = this.editor.state;
    const target = doc.type.create(null, this.parse(value));
    const start = doc.content.findDiffStart(target.content);
    const end = doc.content.findDiffEnd(target.content);
    if (start === null || end === null) return;
    // Text that repeats can be counted to both sides.
    const overlap = Math.max(0, start - Math.min(end.a, end.b));
    tr.replace(start, end.a + overlap, target.slice(start, end.b + overlap));
    if (selection.eq(Selection.atEnd(doc))) tr.setSelection(Selection.atEnd(tr.doc));
    tr.setMeta("addToHistory", false).setMeta("preventUpdate", true);
    this.editor.view.dispatch(tr.scrollIntoView());
  }

  private parse(text: string): Fragment {
    return Fragment.fromJSON(this.editor.schema, parseMessageDocument(text));
  }

  /** An open edit is drawn anew as the reader scrolls towards it, and must not pull the transcript there. */
  private select(selection: Selection) {
    const { state, view } = this.editor;
    const { top, bottom } = view.dom.getBoundingClientRect();
    const change = state.tr.setSelection(selection);
    view.dispatch(bottom > 0 && top < innerHeight ? change.scrollIntoView() : change);
  }

  private offerKey(view: EditorView, event: KeyboardEvent): boolean {
    const { onKeyDown } = this.props;
    const { selection, doc } = view.state;
    const isAtEdge = (side: "up" | "down") =>
      selection.empty &&
      selection.$from.index(0) === (side === "up" ? 0 : doc.childCount - 1) &&
      view.endOfTextblock(side);
    return onKeyDown !== undefined && isOfferedFirst(event.key, isAtEdge) && onKeyDown(event);
  }
}
