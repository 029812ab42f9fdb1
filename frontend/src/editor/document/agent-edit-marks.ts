import { type Editor, Extension } from "@tiptap/core";
import { Plugin, PluginKey } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";
import type { EditHunk, PendingFileEdit } from "#shared/diff/edit-hunk.ts";
import { locateMadeChange } from "#shared/diff/hunk-anchor.ts";
import type { BlockPlace, MarkdownDocument } from "./markdown/markdown-document.ts";

type MarkedNode = Pick<BlockPlace, "node" | "position">;

const noEdits: readonly PendingFileEdit[] = [];
const marksKey = new PluginKey<DecorationSet>("agentEditMarks");

/** Whatever is typed moves the marks. */
export const drawnAgentEdits = Extension.create({
  name: "drawnAgentEdits",
  addProseMirrorPlugins: () => [
    new Plugin<DecorationSet>({
      key: marksKey,
      state: {
        init: () => DecorationSet.empty,
        apply: (tr, marks) => tr.getMeta(marksKey) ?? marks.map(tr.mapping, tr.doc),
      },
      props: { decorations: (state) => marksKey.getState(state) },
    }),
  ],
});

/** Marks the blocks that the agent has changed: green those with new text, red those behind which some is gone. */
export class AgentEditMarks {
  private static readonly pauseMs = 300;

  private edits = noEdits;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly editor: Editor,
    private readonly markdown: MarkdownDocument,
  ) {}

  setEdits(edits = noEdits) {
    if (edits === this.edits) return;
    this.edits = edits;
    this.search();
  }

  /** Only what has no mark yet is looked for, once the typing pauses. */
  searchLater() {
    clearTimeout(this.timer);
    if (this.edits.length > 0) this.timer = setTimeout(() => this.search(), AgentEditMarks.pauseMs);
  }

  /** After a text from outside, a mark may stand at the wrong block. */
  searchAnew() {
    if (this.edits.length > 0) this.search([]);
  }

  stop() {
    clearTimeout(this.timer);
  }

  private search(known = marksKey.getState(this.editor.state)?.find() ?? []) {
    this.stop();
    const { doc, tr } = this.editor.state;
    const hunks = this.edits.flatMap(({ fileEditId, hunks }) =>
      hunks.map((hunk, index) => ({ id: `${fileEditId} ${index}`, hunk })),
    );
    const wanted = new Set(hunks.map(({ hunk }) => hunk));
    const isStill = ({ from, spec }: Decoration) =>
      wanted.has(spec.hunk) && doc.nodeAt(from)?.content.size;
    // With a change that is decided, another of the same block may come to light.
    const kept = known.every(isStill)
      ? known
      : known.filter((mark) => isStill(mark) && !mark.spec.isCovered);
    const marked = new Set(kept.map(({ spec }) => spec.hunk));
    const missing = hunks.filter(({ hunk }) => !marked.has(hunk));
    if (missing.length === 0 && kept.length === known.length) return;

    const blocks: BlockPlace[] = [];
    const text = this.markdown.write(doc, blocks);
    const takenBlocks = new Set(kept.map(({ from }) => from));
    const found = missing.flatMap(({ id, hunk }) => {
      const isAdded = hunk.insertText !== "";
      const attributes = {
        class: `editor-diff-block-${isAdded ? "modified" : "removed"}`,
        "data-hunk-id": id,
      };
      const changed = isAdded ? blocksWith(text, blocks, hunk) : blockBehind(text, blocks, hunk);
      return changed.map(({ node, position }) => {
        // The first change of a block decides how that looks.
        const isCovered = takenBlocks.has(position);
        takenBlocks.add(position);
        const end = position + node.nodeSize;
        return Decoration.node(position, end, isCovered ? {} : attributes, { hunk, isCovered });
      });
    });
    const marks = DecorationSet.create(doc, [...kept, ...found]);
    this.editor.view.dispatch(tr.setMeta(marksKey, marks).setMeta("addToHistory", false));
  }
}

function blocksWith(text: string, blocks: readonly BlockPlace[], hunk: EditHunk): MarkedNode[] {
  // Where the user has changed some of it since, its first line has to do.
  const firstLine = hunk.insertText.split("\n").find((line) => line.trim().length > 8) ?? "";
  for (const insertText of [hunk.insertText, firstLine]) {
    const place = insertText ? locateMadeChange(text, { ...hunk, insertText }) : null;
    if (place?.renderInserted) {
      const changed = blocks.filter(
        (one) => one.start <= place.insertEnd && one.end >= place.start,
      );
      return changed.flatMap((block) => rowsWithin(text, block, place.start, place.insertEnd));
    }
  }
  return [];
}

/** Of a table, the rows between two places of the text; any other block is marked whole. */
function rowsWithin(text: string, block: BlockPlace, from: number, to: number): MarkedNode[] {
  if (block.node.type.name !== "table") return [block];
  const lineAt = (place: number) => text.slice(block.start, place).split("\n").length - 1;
  const rows: MarkedNode[] = [];
  block.node.forEach((node, offset, index) => {
    // Below the head stands the line that rules the columns.
    const line = index && index + 1;
    if (line >= lineAt(from) && line <= lineAt(to)) {
      rows.push({ node, position: block.position + 1 + offset });
    }
  });
  return rows;
}

function blockBehind(text: string, blocks: readonly BlockPlace[], hunk: EditHunk): MarkedNode[] {
  const place = locateMadeChange(text, hunk);
  const block = place && (blocks.find(({ end }) => end >= place.start) ?? blocks.at(-1));
  return block ? [block] : [];
}
