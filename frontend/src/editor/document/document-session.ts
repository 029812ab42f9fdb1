import { Editor } from "@tiptap/core";
import { Dropcursor, Gapcursor, Placeholder, TrailingNode, UndoRedo } from "@tiptap/extensions";
import { Fragment, type Node } from "@tiptap/pm/model";
import { EditorState, TextSelection } from "@tiptap/pm/state";
import { action, computed, observable, observableRef, runInAction } from "mobx";
import type { TextPlace } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { pickFiles } from "#shared/runtime/ground/page/pick-files.ts";
import { type ChipSlot, mentionNode } from "../extensions/mention-node.ts";
import type { MentionActions } from "../field.ts";
import { MentionPopup } from "../mentions/mention-popup.ts";
import { AgentEditMarks, drawnAgentEdits } from "./agent-edit-marks.ts";
import { DocumentFiles } from "./document-files.ts";
import { documentKeys, typeInEmptyLine } from "./document-keys.ts";
import { documentPaste } from "./document-paste.ts";
import { type DocumentProps, isEditable, type OpenDocument } from "./document-props.ts";
import { findHeading } from "./find-heading.ts";
import { compareDocuments } from "./markdown/compare-documents.ts";
import { documentNodes } from "./markdown/document-nodes.ts";
import { MarkdownDocument } from "./markdown/markdown-document.ts";
import { pictureNode } from "./picture-node.ts";
import { replaceDocument } from "./replace-document.ts";
import { TaskItemWithCheckbox } from "./task-item.ts";

/** A document that is open in an editor. It and the markdown text of its owner are always the same. */
export class DocumentSession implements OpenDocument {
  readonly chips = observable.set<ChipSlot>([], { deep: false });
  readonly popup = new MentionPopup(() => ({ mentionActions: this.mentionActions }));
  readonly editor: Editor;
  /** For the controls around the text, which follow the selection. */
  @observableRef accessor state: EditorState;

  /** The keyboard is in the text or in what belongs to it. */
  @observable accessor hasFocus = false;
  @observable private accessor isMounted = false;
  /** Until the pointer is let go, a selection is not complete. */
  @observable accessor isPointerDown = false;

  private readonly markdown: MarkdownDocument;
  private readonly marks: AgentEditMarks;
  private readonly files: DocumentFiles;
  /** What was last handed to the owner or taken from it; its echo is not loaded again. */
  private lastValue: string;

  constructor(private props: DocumentProps) {
    const current = () => this.props;
    this.editor = new Editor({
      element: null,
      editable: isEditable(props),
      // What is pasted has been read as markdown, or is meant as it stands.
      enablePasteRules: false,
      extensions: [
        ...documentNodes,
        TaskItemWithCheckbox.configure({ nested: true }),
        pictureNode(current),
        mentionNode(this.chips, this.popup),
        UndoRedo,
        Dropcursor,
        Gapcursor,
        TrailingNode,
        Placeholder.configure({ placeholder: () => this.props.placeholder ?? "" }),
        documentKeys(current),
        drawnAgentEdits,
      ],
      editorProps: {
        attributes: {
          "aria-multiline": "true",
          "aria-label": props.label ?? "",
          "data-own-keys": "",
        },
        ...documentPaste(() => this.files, current),
        handleKeyPress: typeInEmptyLine,
        handleDOMEvents: {
          // By itself the editor shows its caret some time later, and a letter that leads here stands at the top.
          focus: (view) => {
            if (!this.isPointerDown) view.focus();
          },
        },
      },
      onUpdate: () => this.tellChange(),
      onTransaction: ({ editor, transaction }) => {
        this.files.follow(transaction);
        runInAction(() => {
          this.state = editor.state;
        });
      },
    });
    this.files = new DocumentFiles(this.editor, current);
    this.markdown = new MarkdownDocument(this.editor.schema);
    this.marks = new AgentEditMarks(this.editor, this.markdown);
    this.lastValue = props.value;
    this.state = EditorState.create({ doc: this.read(props) });
    this.editor.view.updateState(this.state);
  }

  // Computed, since the page must not draw anything anew for a key.

  /** How far down the caret stands in an empty line that can become another block. */
  @computed get emptyLineTop(): number | null {
    const { $from, empty } = this.state.selection;
    const { parent, depth } = $from;
    if (!this.isMounted || !empty || !parent.isTextblock || parent.childCount > 0) return null;
    // The cells of a table have no other blocks.
    if (depth > 1 && $from.node(-1).type.spec.tableRole) return null;
    const { view } = this.editor;
    const line = view.nodeDOM($from.before());
    if (!(line instanceof HTMLElement)) return null;
    // In a list, its own offset would be that from its item.
    return line.getBoundingClientRect().top - view.dom.getBoundingClientRect().top;
  }

  @computed get hasSelectedText(): boolean {
    const { selection } = this.state;
    return (
      this.hasFocus &&
      !this.isPointerDown &&
      selection instanceof TextSelection &&
      !selection.empty &&
      this.editor.isEditable
    );
  }

  @action setFocus(hasFocus: boolean) {
    this.hasFocus = hasFocus;
  }

  @action setPointerDown(isDown: boolean) {
    this.isPointerDown = isDown;
  }

  @action mount(element: HTMLElement) {
    this.editor.mount(element);
    this.isMounted = true;
    this.props.onOpened?.(this);
  }

  @action unmount() {
    this.isMounted = false;
    this.props.onOpened?.(null);
    this.marks.stop();
    this.editor.unmount();
  }

  update(props: DocumentProps) {
    const { editor, props: before } = this;
    this.props = props;
    if (props.value !== this.lastValue || props.diffWith !== before.diffWith) this.load(props);
    if (isEditable(props) !== editor.isEditable) editor.setEditable(isEditable(props), false);
    this.marks.setEdits(props.pendingEdits);
    if (typeof props.heading !== "string") return;
    this.showHeading(props.heading);
    props.onHeadingShown?.();
  }

  /** The caret goes along, or the next key would lead back. */
  showHeading(name: string) {
    const { view } = this.editor;
    const { doc, tr } = view.state;
    const position = findHeading(doc, name);
    if (position === null) return;
    view.dispatch(tr.setSelection(TextSelection.near(doc.resolve(position))));
    const element = view.nodeDOM(position);
    if (element instanceof Element) element.scrollIntoView({ block: "start" });
  }

  readPlace(edge: number): TextPlace {
    const { view } = this.editor;
    const { doc, selection } = view.state;
    const { left, width } = view.dom.getBoundingClientRect();
    const top = view.posAtCoords({ left: left + width / 2, top: edge + 1 })?.pos ?? 0;
    const inText = (position: number) => this.markdown.offsetAt(doc, position);
    const head = inText(selection.head);
    return { anchor: selection.empty ? head : inText(selection.anchor), head, top: inText(top) };
  }

  showPlace({ anchor, head, top }: TextPlace) {
    const { view } = this.editor;
    const { doc, tr } = view.state;
    const at = (offset: number) => doc.resolve(this.markdown.positionAt(doc, offset));
    view.dispatch(tr.setSelection(TextSelection.between(at(anchor), at(head))));
    const { node } = view.domAtPos(at(top).pos);
    const element = node instanceof Element ? node : node.parentElement;
    // At the very top lies the edge of the page too.
    if (top > 0) element?.scrollIntoView({ block: "start" });
  }

  write(words: string) {
    const { view } = this.editor;
    const enter = new KeyboardEvent("keydown", { key: "Enter", keyCode: 13 });
    for (const [index, line] of words.split("\n").entries()) {
      if (index > 0) view.someProp("handleKeyDown", (handle) => handle(view, enter));
      const { tr } = view.state;
      view.dispatch((line ? tr.insertText(line) : tr).scrollIntoView());
    }
  }

  focus() {
    this.editor.view.focus();
  }

  private get mentionActions(): MentionActions {
    return this.files.canTake ? { "attach-files": () => void this.attachFiles() } : {};
  }

  private async attachFiles() {
    const files = await pickFiles();
    if (files.length > 0) await this.files.insert(files);
    if (!this.editor.isDestroyed) this.editor.view.focus();
  }

  private tellChange() {
    this.marks.searchLater();
    const text = this.markdown.write(this.editor.state.doc);
    if (text === this.lastValue) return;
    this.lastValue = text;
    this.props.onChange?.(text);
  }

  /** With a line behind the last block, which the editor would add at the first key. */
  private read({ value, diffWith }: DocumentProps, markdown = this.markdown): Node {
    if (diffWith !== undefined) return compareDocuments(this.editor.schema, value, diffWith);
    const doc = markdown.read(value);
    if (doc.lastChild?.type.name === "paragraph") return doc;
    return doc.copy(doc.content.append(Fragment.from(doc.type.schema.node("paragraph"))));
  }

  /** Not a step of the user's, so neither told back nor undone. */
  private load(props: DocumentProps) {
    const { tr } = this.editor.state;
    this.lastValue = props.value;
    replaceDocument(tr, this.read(props));
    this.markdown.adopt(tr.doc);
    tr.setMeta("addToHistory", false).setMeta("preventUpdate", true);
    this.editor.view.dispatch(tr);
    this.marks.searchAnew();
  }
}
