import { type Extension, StateEffect, StateField, type Text } from "@codemirror/state";
import { type EditorView, type PluginValue, ViewPlugin, type ViewUpdate } from "@codemirror/view";
import type { PendingFileEdit } from "#shared/diff/edit-hunk.ts";
import { locateMadeChange } from "#shared/diff/hunk-anchor.ts";
import { nextTask } from "#shared/next-task.ts";
import { hunkMarks, type PlacedHunk, placeHunk, placeHunks } from "./diff-overlay.ts";
import { isFromOwner } from "./text-from-owner.ts";
import { threadLink } from "./thread-link.ts";

/** Takes the place of all edits that the text has been marked with so far. */
export const setFileEdits = StateEffect.define<readonly PendingFileEdit[]>();

const fileEdits = StateField.define<readonly PendingFileEdit[]>({
  create: () => [],
  update: (edits, { effects }) =>
    effects.reduce((last, effect) => (effect.is(setFileEdits) ? effect.value : last), edits),
});

/**
 * Marks what the agent has changed in a text that can be edited, as `setFileEdits` tells, and names the
 * conversation of the change under the pointer.
 */
export function agentEditOverlay(openThread: (threadId: string) => void): Extension {
  const search = ViewPlugin.define((view) => new HunkSearch(view));
  return [fileEdits, hunkMarks, search, threadLink(openThread)];
}

/**
 * Finds out where the edits stand. Keys only move the marks: a search goes through the whole text, so it
 * waits until the typing pauses, and lets the page do other things in between.
 */
class HunkSearch implements PluginValue {
  private static readonly pauseMs = 300;
  private static readonly sliceMs = 8;

  private timer: ReturnType<typeof setTimeout> | undefined;
  /** After a text from outside, a mark may stand at the wrong lines. */
  private mustCheckMarks = false;
  /** A search ends when there is a newer one. */
  private latest = 0;

  constructor(private readonly view: EditorView) {}

  update({ docChanged, startState, state, transactions }: ViewUpdate) {
    const edits = state.field(fileEdits);
    const hasNewEdits = edits !== startState.field(fileEdits);
    if (!hasNewEdits && !(docChanged && edits.length > 0)) return;
    const isTyping = !hasNewEdits && !transactions.some(isFromOwner);
    this.mustCheckMarks ||= !isTyping;
    this.stop();
    this.timer = setTimeout(() => void this.search(), isTyping ? HunkSearch.pauseMs : 0);
  }

  destroy() {
    this.stop();
  }

  private stop() {
    clearTimeout(this.timer);
    this.latest++;
  }

  private async search() {
    const { latest, mustCheckMarks, view } = this;
    const { doc } = view.state;
    const marked = view.state.field(hunkMarks).hunks;
    const markedById = new Map(marked.map((placed) => [placed.id, placed]));
    const found: PlacedHunk[] = [];
    let text: string | undefined;
    let sliceStart = performance.now();
    for (const edit of view.state.field(fileEdits)) {
      for (const [index, hunk] of edit.hunks.entries()) {
        const id = `${edit.fileEditId} ${index}`;
        const known = markedById.get(id);
        if (known?.hunk === hunk && (!mustCheckMarks || isInPlace(doc, known))) {
          found.push(known);
          continue;
        }
        text ??= doc.toString();
        const place = locateMadeChange(text, hunk);
        if (place)
          found.push(placeHunk(doc, { id, hunk, edit }, place.start, place.renderInserted));
        if (performance.now() - sliceStart < HunkSearch.sliceMs) continue;
        await nextTask();
        if (latest !== this.latest) return;
        sliceStart = performance.now();
      }
    }
    this.mustCheckMarks = false;
    const isNew = found.length !== marked.length || found.some((hunk, at) => hunk !== marked[at]);
    if (isNew) view.dispatch({ effects: placeHunks.of(found) });
  }
}

function isInPlace(doc: Text, { from, hunk, to }: PlacedHunk): boolean {
  return to !== null && doc.sliceString(from, to) === hunk.insertText.replace(/\n$/, "");
}
