import { Editor, Node as NodeType } from "@tiptap/core";
import { TrailingNode } from "@tiptap/extensions";
import type { Node } from "@tiptap/pm/model";
import { EditorState, TextSelection } from "@tiptap/pm/state";
import { diffArrays } from "diff";
import { TaskItemWithCheckbox } from "../task-item.ts";
import { documentNodes, Picture } from "./document-nodes.ts";
import { type Unit, unitsOf } from "./document-units.ts";
import { type BlockPlace, MarkdownDocument } from "./markdown-document.ts";
import { readMarkdown, readPart } from "./read-markdown.ts";
import { meaningOf } from "./text-meaning.ts";

export const Mention = NodeType.create({
  name: "mention",
  group: "inline",
  inline: true,
  atom: true,
  addAttributes: () => ({ label: {}, url: {} }),
  renderHTML: () => ["span"],
});

/** Never drawn, and so without a page. */
const editor = new Editor({
  element: null,
  content: { type: "doc", content: [{ type: "paragraph" }] },
  extensions: [
    ...documentNodes,
    TaskItemWithCheckbox.configure({ nested: true }),
    Picture,
    Mention,
    TrailingNode,
  ],
});

export const { schema } = editor;

/** The keys ask which system they are made for. */
function pluginsOf({ extensionManager }: Editor) {
  const isPage = "navigator" in globalThis;
  if (!isPage) Object.assign(globalThis, { navigator: { platform: "", userAgent: "" } });
  const { plugins } = extensionManager;
  if (!isPage) Reflect.deleteProperty(globalThis, "navigator");
  return plugins;
}

const plugins = pluginsOf(editor);

function press(key: string) {
  const event = { key, preventDefault() {} } as KeyboardEvent;
  for (const plugin of plugins) {
    if (plugin.props.handleKeyDown?.call(plugin, editor.view, event)) return;
  }
}

const letter = "q";

/** What a user does in the middle of a line. */
const edits = {
  letter: () => editor.view.dispatch(editor.state.tr.insertText(letter)),
  Enter: () => press("Enter"),
  Tab: () => press("Tab"),
  list: () => editor.commands.toggleBulletList(),
};

export type EditName = keyof typeof edits;

const startsOf = new WeakMap<Node, EditorState>();

export function edited(doc: Node, position: number, edit: EditName): Node {
  const start = startsOf.get(doc) ?? EditorState.create({ doc, plugins });
  startsOf.set(doc, start);
  const selection = TextSelection.create(doc, position);
  editor.view.updateState(start.apply(start.tr.setSelection(selection)));
  edits[edit]();
  return editor.state.doc;
}

/** What an edit has changed that it should not. */
export interface Fault {
  edit: EditName;
  /** The line that was edited. */
  line: string;
  problem: string;
  before: string;
  after: string;
}

export interface EditOptions {
  /** Gets how many edits there were. */
  count?: { edits: number };
  /** Of a longer document, so many lines are edited. */
  mostLines?: number;
}

/**
 * Makes each edit in each line of a markdown text, one at a time, and reads back what is written. All other
 * blocks have to keep their bytes, and the document its meaning.
 */
export function* faultsOf(
  text: string,
  { count = { edits: 0 }, mostLines = Infinity }: EditOptions = {},
): Iterable<Fault> {
  const markdown = new MarkdownDocument(schema);
  const doc = markdown.read(text);
  const { references } = readMarkdown(schema, text);
  const places: BlockPlace[] = [];
  markdown.write(doc, places);
  const lines = linesOf(doc);
  const step = Math.max(1, lines.length / mostLines);
  for (let index = 0; index < lines.length; index += step) {
    const { position, line } = lines[Math.floor(index)] as (typeof lines)[number];
    for (const edit of Object.keys(edits) as EditName[]) {
      const changed = edited(doc, position, edit);
      if (changed === doc) continue;
      count.edits++;
      const blocks: BlockPlace[] = [];
      const written = markdown.write(changed, blocks);
      const change = changeBetween({ text, blocks: places }, { text: written, blocks });
      const problem =
        problemWithBytes(edit, change) ?? problemWithMeaning(edit, change, references);
      if (problem) yield { edit, line, problem, before: change.before, after: change.after };
    }
  }
}

/** With the place in the middle of each. */
export function linesOf(doc: Node) {
  const lines: { position: number; line: string }[] = [];
  doc.descendants((node, position) => {
    if (!node.isTextblock) return true;
    const words = [
      ...node.textBetween(0, node.content.size, undefined, "\ufffc").matchAll(/[\p{L}\p{N}]{2,}/gu),
    ];
    const middle = words[Math.floor(words.length / 2)];
    lines.push({
      position: position + 1 + (middle ? middle.index + 1 : 0),
      line: node.textContent,
    });
    return false;
  });
  return lines;
}

interface Written {
  text: string;
  blocks: readonly BlockPlace[];
}

interface Change {
  was: Written;
  now: Written;
  /** How many blocks at the start and at the end are the same ones. */
  head: number;
  tail: number;
  /** The text between these. */
  before: string;
  after: string;
}

function changeBetween(was: Written, now: Written): Change {
  const most = Math.min(was.blocks.length, now.blocks.length);
  let head = 0;
  while (head < most && isUntouched(was.blocks[head], now.blocks[head])) head++;
  let tail = 0;
  while (tail < most - head && isUntouched(was.blocks.at(-1 - tail), now.blocks.at(-1 - tail))) {
    tail++;
  }
  const between = ({ text, blocks }: Written) =>
    text.slice(blocks[head - 1]?.end ?? 0, tail > 0 ? blocks.at(-tail)?.start : text.length);
  return { was, now, head, tail, before: between(was), after: between(now) };
}

/** A list that becomes one of another kind, or counts on, has other signs throughout. */
function isUntouched(one?: BlockPlace, other?: BlockPlace): boolean {
  if (one?.node !== other?.node) return false;
  if (one?.marker === other?.marker) return true;
  return one?.list?.type === other?.list?.type && !/\d/.test(one?.marker ?? "");
}

function problemWithBytes(edit: EditName, { was, now, head, tail, before, after }: Change) {
  const [older, newer] = [was, now].map(({ text, blocks }) => [
    text.slice(0, blocks[head - 1]?.end ?? 0),
    tail > 0 ? text.slice(blocks.at(-tail)?.start) : "",
  ]);
  if (older?.[0] !== newer?.[0]) return "other bytes above";
  if (older?.[1] !== newer?.[1]) return "other bytes below";
  const isLetter =
    isInserted(before, after) || isInserted(before.trim(), after.trim()) || isInLine(before, after);
  if (edit === "letter" && !isLetter) {
    return "more than a letter";
  }
  // Its signs and blanks aside, an item that moves stays as it was.
  const wordsOf = (text: string) =>
    text
      .split("\n")
      .map((line) => line.replace(/^[\s\d.)*+>-]+/, ""))
      .filter(Boolean);
  const removed = diffArrays(wordsOf(before), wordsOf(after)).filter((run) => run.removed);
  const lines = removed.flatMap(({ value }) => value);
  return edit !== "list" && lines.length > 2 ? `${lines.length} other lines` : undefined;
}

/** With what an empty place needs around it. */
function isInserted(before: string, after: string): boolean {
  let start = 0;
  while (start < before.length && before[start] === after[start]) start++;
  return [letter, `${letter} `, ` ${letter}`, `${letter}\n`].some((inserted) =>
    [start, start - 1].some(
      (place) =>
        after.startsWith(inserted, place) &&
        after.slice(0, Math.max(0, place)) + after.slice(place + inserted.length) === before,
    ),
  );
}

/** An empty cell of a table gets narrower, and a link keeps the name of its definition beside its new words. */
function isInLine(before: string, after: string): boolean {
  const older = before.split("\n");
  const newer = after.split("\n");
  const changed = newer.filter((line, index) => line !== older[index]);
  const [line = ""] = changed;
  return older.length === newer.length && changed.length === 1 && /\]\[|\| q \|/.test(line);
}

/** How many blocks around a change are read with it. */
const margin = 4;

function problemWithMeaning(
  edit: EditName,
  { now, head, tail }: Change,
  references: ReturnType<typeof readMarkdown>["references"],
) {
  const { text, blocks } = now;
  const first = Math.max(0, head - margin);
  const last = Math.min(blocks.length, blocks.length - tail + margin);
  const start = first > 0 ? blocks[first]?.start : 0;
  const part = text.slice(start, last < blocks.length ? blocks[last - 1]?.end : undefined);
  const { doc } = readPart(schema, part, references, first === 0);
  // Markdown has no empty lines.
  const read = unitsOf(doc).filter(({ node, list }) => list || meaningOf(node));
  const changed = blocks.slice(head, blocks.length - tail);
  // Who edits the source of a block decides what it is.
  const isSource = edit !== "list" && changed.some(({ node }) => hasSource(node));
  const meant = (units: readonly Unit[]) => {
    const says = units.map(({ node, list, marker }) =>
      isSource ? node.type.name : `${list?.type.name} ${marker.trim()} ${meaningOf(node)}`,
    );
    const after = blocks.length - tail - first;
    if (isSource) says.splice(head - first, says.length - (last - first - after) - (head - first));
    // In a list, front matter is code.
    return says.join("\n").replaceAll("sourceBlock", "codeBlock");
  };
  const [wanted, got] = [meant(blocks.slice(first, last)), meant(read)];
  return wanted === got ? undefined : `means\n${got}\nand not\n${wanted}`;
}

function hasSource(node: Node): boolean {
  return node.type.name === "sourceBlock" || node.children.some(hasSource);
}
