const PIECE = 32_768;
/** So much is with the emulator, which draws it in any case. */
const MAX_UNDRAWN = 65_536;
/** So much output waits for a hidden emulator to be shown. */
const MAX_HIDDEN = 500_000;

/**
 * Hands an emulator its output bit by bit. A page may be slower than its shell: what a new drawing of the whole screen
 * has made void by then is left out.
 */
export class DrawingQueue {
  private waiting = "";
  private undrawn = 0;
  private isShown = true;
  /** Positions in all that was ever added. */
  private added = 0;
  private drawn = 0;
  private readonly awaited: { at: number; onDrawn: () => void }[] = [];

  constructor(private readonly draw: (text: string, onDrawn: () => void) => void) {}

  /** The emulator is as the last output left it. */
  get isEmpty(): boolean {
    return this.undrawn === 0 && this.waiting === "";
  }

  /** What a hidden emulator has not got yet. */
  get rest(): string {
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

  private go() {
    if (!this.isShown && this.waiting.length < MAX_HIDDEN) return;
    while (this.waiting && this.undrawn < MAX_UNDRAWN) {
      const piece = this.waiting.slice(0, PIECE);
      this.waiting = this.waiting.slice(PIECE);
      this.undrawn += piece.length;
      this.draw(piece, () => {
        this.undrawn -= piece.length;
        this.noteDrawn(piece.length);
        this.go();
      });
    }
  }

  private noteDrawn(length: number) {
    this.drawn += length;
    while (this.awaited[0] && this.awaited[0].at <= this.drawn) this.awaited.shift()?.onDrawn();
  }
}
