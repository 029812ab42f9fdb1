/*
 * Shows one button below the change under the pointer, which opens that change's conversation.
 * Pointer events do not touch the button: they dispatch the id of the change into the `hunkMarks`
 * field, and the update that follows fills, shows and places the button from there.
 */
import type { Extension } from "@codemirror/state";
import { EditorView, type PluginValue, ViewPlugin, type ViewUpdate } from "@codemirror/view";
import { hunkMarks, pointAtHunk } from "./diff-overlay.ts";
import { threadLinkStyle } from "./thread-link-style.ts";

/** The pointer has so long to get from a change to the link below it. */
const leaveMs = 100;

const linkTheme = EditorView.theme({
  ".cm-diff-thread-link": threadLinkStyle,
  ".cm-diff-thread-link:hover": { textDecoration: "underline" },
});

/** Names the conversation of the change under the pointer, below its last line. A click opens it. */
export function threadLink(openThread: (threadId: string) => void): Extension {
  return [ViewPlugin.define((view) => new ThreadLink(view, openThread)), linkTheme];
}

class ThreadLink implements PluginValue {
  private readonly link = document.createElement("button");
  /**
   * One abort removes the listeners on the editor's elements.
   */
  private readonly listeners = new AbortController();
  private leaving: ReturnType<typeof setTimeout> | undefined;
  /**
   * Read at the time of the click, so one listener serves whichever change is pointed at.
   */
  private threadId = "";

  constructor(
    private readonly view: EditorView,
    openThread: (threadId: string) => void,
  ) {
    const { link } = this;
    Object.assign(link, { type: "button", className: "cm-diff-thread-link", hidden: true });
    link.addEventListener("click", () => openThread(this.threadId));
    // Inside the editor's outer element, so moving onto the button is no `mouseleave`, but outside
    // the editable text.
    view.dom.append(link);
    const { signal } = this.listeners;
    view.dom.addEventListener("mouseover", ({ target }) => this.follow(target as Element), {
      signal,
    });
    view.dom.addEventListener("mouseleave", () => this.leave(), { signal });
    view.scrollDOM.addEventListener("scroll", () => this.place(), { signal });
  }

  update({ geometryChanged, startState, state }: ViewUpdate) {
    const marks = state.field(hunkMarks);
    const areNew = marks !== startState.field(hunkMarks);
    if (areNew) {
      const edit = marks.hunks.find(({ id }) => id === marks.pointedId)?.edit;
      this.threadId = edit?.threadId ?? "";
      this.link.textContent = edit?.threadTitle ?? "";
      // A change without a thread or a title shows no button.
      this.link.hidden = !this.threadId || !edit?.threadTitle;
    }
    if (areNew || geometryChanged) this.place();
  }

  destroy() {
    // A timer left running would dispatch to a view that is destroyed.
    clearTimeout(this.leaving);
    this.listeners.abort();
    this.link.remove();
  }

  /**
   * Any new target cancels a pending leave. Over the button nothing else happens, so its change
   * stays pointed at.
   */
  private follow(target: Element) {
    clearTimeout(this.leaving);
    if (target === this.link) return;
    const mark = target.closest<HTMLElement>("[data-hunk-id]");
    if (mark?.dataset.hunkId) this.pointAt(mark.dataset.hunkId);
    else this.leave();
  }

  private leave() {
    clearTimeout(this.leaving);
    this.leaving = setTimeout(() => this.pointAt(null), leaveMs);
  }

  private pointAt(id: string | null) {
    const { state } = this.view;
    // `mouseover` fires for each element crossed; without this check each would cause a
    // transaction.
    if (state.field(hunkMarks).pointedId === id) return;
    this.view.dispatch({ effects: pointAtHunk.of(id) });
  }

  /** Within the editor, also when the change ends outside its view. */
  private place() {
    if (this.link.hidden) return;
    const { dom } = this.view;
    // Requests with the same key replace each other, so many scroll events cost one measurement.
    this.view.requestMeasure({
      key: this,
      // The last marked element is the lowest. In a frame 400 high with its top at 50, a button 20
      // high goes to 380 for a bottom of 700, and to 0 for one of 30.
      read: () => {
        const marks = dom.querySelectorAll(".cm-diff-hunk-active");
        const bottom = marks[marks.length - 1]?.getBoundingClientRect().bottom ?? 0;
        const frame = dom.getBoundingClientRect();
        const lowest = frame.height - this.link.offsetHeight;
        return Math.max(0, Math.min(bottom - frame.top, lowest));
      },
      write: (top) => {
        this.link.style.top = `${top}px`;
      },
    });
  }
}
