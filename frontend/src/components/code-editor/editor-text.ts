import { Annotation, type ChangeSpec, Transaction } from "@codemirror/state";
import type { EditorView, ViewUpdate } from "@codemirror/view";
import { computeEditHunks } from "#shared/diff/compute-edit-hunks.ts";
import { LineEnds, withLineFeeds } from "./line-ends.ts";

/** To write out a larger text may take longer than a frame, so it is not done for every key. */
const reportedAtOnce = 250_000;
const pauseMs = 400;
const longestWaitMs = 2000;

export interface TextOwner {
  /** Gets the whole text, with the line ends that it had. */
  onChange(text: string, isUserEdit: boolean): void;
  /** A large text has changed, and follows when the user pauses; `report` hands it over at once. */
  onChangeWaiting(report: () => void, isUserEdit: boolean): void;
}

interface WaitingChange {
  view: EditorView;
  isUserEdit: boolean;
  since: number;
}

const fromOwner = Annotation.define<true>();

/** Keeps the text of an editor and that of its owner the same. */
export class EditorText {
  private lineEnds: LineEnds;
  private waiting: WaitingChange | null = null;
  private pause: ReturnType<typeof setTimeout> | undefined;

  constructor(
    /** The text as its owner knows it. */
    private known: string,
    private readonly owner: TextOwner,
  ) {
    this.lineEnds = LineEnds.of(known);
  }

  /** For a listener of the editor's updates. */
  readonly follow = ({ view, docChanged, changes, state, transactions }: ViewUpdate) => {
    if (!docChanged || transactions.some((change) => change.annotation(fromOwner))) return;
    this.lineEnds = this.lineEnds.map(changes);
    const now = performance.now();
    const { since = now, isUserEdit: hadUserEdit = false } = this.waiting ?? {};
    const isUserEdit =
      hadUserEdit || transactions.some((change) => change.annotation(Transaction.userEvent));
    this.waiting = { view, isUserEdit, since };
    if (state.doc.length <= reportedAtOnce) return this.report();
    clearTimeout(this.pause);
    this.pause = setTimeout(this.report, Math.min(pauseMs, since + longestWaitMs - now));
    this.owner.onChangeWaiting(this.report, isUserEdit);
  };

  /** Hands over what is waiting; to be called before the editor goes. */
  readonly report = () => {
    const change = this.takeWaiting();
    if (!change) return;
    this.known = this.lineEnds.write(change.view.state.doc);
    this.owner.onChange(this.known, change.isUserEdit);
  };

  /** Replaces only what differs, so that the caret, the place and what can be undone stay. */
  take(view: EditorView, text: string) {
    if (text === this.known) return;
    const before = this.takeWaiting() ? view.state.doc.toString() : withLineFeeds(this.known);
    this.known = text;
    this.lineEnds = LineEnds.of(text);
    view.dispatch({
      changes: changesBetween(before, withLineFeeds(text)),
      annotations: [fromOwner.of(true), Transaction.addToHistory.of(false)],
    });
  }

  private takeWaiting(): WaitingChange | null {
    const { waiting } = this;
    clearTimeout(this.pause);
    this.waiting = null;
    return waiting;
  }
}

/** Whole lines are compared first, and then what has changed in them. */
export function changesBetween(before: string, after: string): ChangeSpec[] {
  return computeEditHunks(before, after).map(({ start, removedText = "", insertText }) => {
    const longest = Math.min(removedText.length, insertText.length);
    let head = 0;
    while (head < longest && removedText[head] === insertText[head]) head++;
    let tail = 0;
    while (tail < longest - head && removedText.at(-tail - 1) === insertText.at(-tail - 1)) tail++;
    return {
      from: start + head,
      to: start + removedText.length - tail,
      insert: insertText.slice(head, insertText.length - tail),
    };
  });
}
