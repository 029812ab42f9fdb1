const pieceLength = 32_768;
/** So much is with the emulator, which draws it in any case. */
const maxUndrawn = 65_536;
/** So much output waits for a hidden emulator to be shown. */
const maxHidden = 500_000;

/** Of a page's time all else has so many times as much as the painting of output that nobody has just asked for. */
const timesForOthers = 9;
const maxRestMs = 500;
/** What comes so soon after the user has typed is what they wait for. */
const awaitedMs = 1000;

/**
 * Hands an emulator its output bit by bit. A page may be slower than its shell: what a new drawing of the whole screen
 * has made void by then is left out. And it has more to do, so after each painting the emulator rests.
 */
export class DrawingQueue {
  private waiting = "";
  private undrawn = 0;
  private isShown = true;
  /** Of the rest that is being taken; null while there is none. */
  private rest: symbol | null = null;
  private awaitedUntil = 0;
  /** Positions in all that was ever added. */
  private added = 0;
  private drawn = 0;
  private readonly awaited: { at: number; onDrawn: () => void }[] = [];

  constructor(
    private readonly draw: (text: string, onDrawn: () => void) => void,
    /** Answers how long the page paints what was drawn last. */
    private readonly timePainting?: () => Promise<number>,
  ) {}

  close() {
    this.waiting = "";
  }

  /** The emulator is as the last output left it. */
  get isEmpty(): boolean {
    return this.undrawn === 0 && this.waiting === "";
  }

  /** What a hidden emulator has not got yet. */
  get undelivered(): string {
    return this.waiting;
  }

  add(text: string, onDrawn?: () => void) {
    this.waiting += text;
    this.added += text.length;
    if (onDrawn) this.awaited.push({ at: this.added, onDrawn });
    this.go();
  }

  /** The text draws the whole screen. */
  beginWith(text: string, onDrawn?: () => void) {
    this.noteDrawn(this.waiting.length);
    this.waiting = "";
    this.add(text, onDrawn);
  }

  setShown(isShown: boolean) {
    this.isShown = isShown;
    this.go();
  }

  /** The user does something in the shell. */
  hurry() {
    this.awaitedUntil = performance.now() + awaitedMs;
    this.endRest();
  }

  private go() {
    if (this.rest) return;
    if (!this.isShown && this.waiting.length < maxHidden) return;
    while (this.waiting && this.undrawn < maxUndrawn) {
      const piece = this.waiting.slice(0, pieceLength);
      this.waiting = this.waiting.slice(pieceLength);
      this.undrawn += piece.length;
      this.draw(piece, () => {
        this.undrawn -= piece.length;
        this.noteDrawn(piece.length);
        if (this.isEmpty) void this.takeRest();
        this.go();
      });
    }
  }

  private async takeRest() {
    if (!this.timePainting || !this.isShown || performance.now() < this.awaitedUntil) return;
    const rest = Symbol();
    this.rest = rest;
    const restMs = Math.min(maxRestMs, timesForOthers * (await this.timePainting()));
    await new Promise((resolve) => setTimeout(resolve, restMs));
    if (this.rest === rest) this.endRest();
  }

  private endRest() {
    this.rest = null;
    this.go();
  }

  private noteDrawn(length: number) {
    this.drawn += length;
    while (this.awaited[0] && this.awaited[0].at <= this.drawn) this.awaited.shift()?.onDrawn();
  }
}
