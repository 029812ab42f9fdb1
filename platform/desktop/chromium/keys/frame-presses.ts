/** So long Chromium itself takes a press for the cause of what a page does. */
export const pressLastsMs = 5_000;

/** What the user has pressed in a page and its embedded frames. One press accounts for one link. */
export class FramePresses {
  /** Null stands for the page's own document. */
  private readonly pressedAt = new Map<string | null, number>();
  /** Those that have had a press, or as embedded ones the keyboard, for as long as the page's own document shows. */
  private readonly used = new Set<string | null>();
  /** Whoever has acted last in the page is no machine. */
  isByUser = true;
  /** The press that has led to the address of the page. */
  private ledAt: number | undefined;
  /** Which frame has asked for which window. That is told apart from the question itself. */
  private openers: { url: string; frame: string | null }[] = [];

  /** The program's own documents do nothing without the user. */
  constructor(private readonly isTrusted: boolean) {}

  note(frame: string | null) {
    this.pressedAt.set(frame, performance.now());
    this.noteUse(frame);
  }

  noteUser(frame: string | null) {
    this.isByUser = true;
    this.note(frame);
  }

  noteUse(frame: string | null) {
    this.used.add(frame);
  }

  /** In whichever frame, unless one is named. */
  isUsed(frame?: string): boolean {
    return frame === undefined ? this.used.size > 0 : this.used.has(frame);
  }

  isPressed(frame: string | null): boolean {
    if (frame === null && this.isTrusted) return true;
    const pressedAt = this.pressedAt.get(frame);
    return pressedAt !== undefined && performance.now() - pressedAt < pressLastsMs;
  }

  /** In whichever frame. */
  get isUserPressing(): boolean {
    return this.isByUser && [...this.pressedAt.keys()].some((frame) => this.isPressed(frame));
  }

  /** A press that has opened nothing, for which it is too late by now. */
  isLate(frame: string | null): boolean {
    return this.pressedAt.has(frame) && !this.isPressed(frame);
  }

  spend(frame: string | null) {
    this.pressedAt.delete(frame);
  }

  /** In whichever frame. */
  take(): boolean {
    const frame = [...this.pressedAt.keys()].find((each) => this.isPressed(each));
    if (frame === undefined) return false;
    this.spend(frame);
    return true;
  }

  /** Nothing has been pressed yet in a new document. */
  forget() {
    this.pressedAt.clear();
    this.used.clear();
  }

  /** Whether the user has led the page to its new address. Many change theirs while they are scrolled. */
  leadTo(): boolean {
    const pressedAt = this.pressedAt.get(null);
    const isNew = pressedAt !== this.ledAt;
    this.ledAt = pressedAt;
    return isNew && this.isPressed(null);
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
