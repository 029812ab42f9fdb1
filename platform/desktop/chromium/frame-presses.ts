/** So long Chromium itself takes a press for the cause of what a page does. */
const pressLastsMs = 5_000;

/** What the user has pressed in the embedded frames of a page. One press accounts for one link. */
export class FramePresses {
  private readonly pressedAt = new Map<string, number>();
  /** Which frame has asked for which window. That is told apart from the question itself. */
  private openers: { url: string; frame: string | null }[] = [];

  note(frame: string) {
    this.pressedAt.set(frame, performance.now());
  }

  /** Null stands for the page's own document, which needs no press. */
  isPressed(frame: string | null): boolean {
    const pressedAt = frame === null ? performance.now() : this.pressedAt.get(frame);
    return pressedAt !== undefined && performance.now() - pressedAt < pressLastsMs;
  }

  spend(frame: string | null) {
    if (frame !== null) this.pressedAt.delete(frame);
  }

  noteOpener(url: string, frame: string | null) {
    this.openers = [...this.openers.slice(-20), { url, frame }];
  }

  /** A window that nobody is known to have asked for counts as an embedded page's. */
  takeOpener(url: string): string | null {
    const index = this.openers.findIndex((opener) => opener.url === url);
    const [opener] = index < 0 ? [] : this.openers.splice(index, 1);
    return opener ? opener.frame : "";
  }
}
