/** What is needed to draw typed characters before they come back. */
export interface EchoScreen {
  write(data: string, onDrawn?: () => void): void;
  /** How many characters can be drawn at the cursor so that each can be erased again, and nothing else is touched. */
  readonly roomAtCursor: number;
}

interface Typed {
  char: string;
  /** Counts the lines that were sent off before it. */
  line: number;
  isPainted: boolean;
}

const expiryMs = 2000;
const maxMisses = 3;
const missHoldsMs = 5000;
/** So many right ones in a row make up for a miss. */
const hitsForAMiss = 20;
const eraseLetter = "\b \b";
/** Control+U, Control+W, and two of the same kind with Alt. */
const deletesWords = ["\x15", "\x17", "\x1b\x7f", "\x1bd"];

/**
 * Draws what is typed at once, on a line where it takes a while to come back. A program that shows nothing of what is
 * typed, such as one that asks for a password, must not be given away: so in each line one character has to come back
 * first.
 */
export class LocalEcho {
  /** What has not come back yet, the oldest first. Painted ones stand before all others. */
  private typed: Typed[] = [];
  private line = 0;
  /** The line of which something has come back. */
  private echoedLine = -1;
  private misses = 0;
  private hits = 0;
  private expiry: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly screen: EchoScreen) {}

  close() {
    clearTimeout(this.expiry);
    this.typed = [];
  }

  noteInput(data: string) {
    if (/^[ -~]$/.test(data)) {
      this.typed.push({ char: data, line: this.line, isPainted: false });
      this.paint();
      this.expiry ??= setTimeout(() => this.expire(), expiryMs);
    } else if (data === "\x7f" || data === "\b") {
      if (this.typed.pop()?.isPainted) this.screen.write(eraseLetter);
    } else if (deletesWords.includes(data)) {
      this.erase();
    } else {
      if (data !== "\r") this.miss();
      this.line++;
    }
  }

  /** Writes what the shell has written, but for what is painted already. */
  writeOutput(data: string) {
    let returned = 0;
    let shown = "";
    while (this.typed[0] && this.typed[0].char === data[returned]) {
      const { char, isPainted, line } = this.typed[0];
      if (isPainted) this.hit();
      else shown += char;
      this.echoedLine = line;
      this.typed.shift();
      returned++;
    }
    if (returned > 0) this.expireLater();
    const rest = data.slice(returned);
    if (rest && this.typed[0]?.isPainted) this.miss();
    if (rest) this.typed = [];
    if (shown + rest) this.screen.write(shown + rest);
    this.paint();
  }

  /** The screen is drawn anew. */
  forget() {
    this.typed = [];
    this.echoedLine = -1;
    this.expireLater();
  }

  private paint() {
    if (this.misses >= maxMisses) return;
    for (const typed of this.typed) {
      if (typed.isPainted) continue;
      if (typed.line !== this.echoedLine || this.screen.roomAtCursor < 1) return;
      this.screen.write(typed.char);
      typed.isPainted = true;
    }
  }

  private erase() {
    const painted = this.typed.filter(({ isPainted }) => isPainted);
    this.typed = [];
    if (painted.length > 0) this.screen.write(eraseLetter.repeat(painted.length));
  }

  private expireLater() {
    clearTimeout(this.expiry);
    this.expiry = this.typed.length > 0 ? setTimeout(() => this.expire(), expiryMs) : undefined;
  }

  private expire() {
    this.erase();
    this.forget();
  }

  private hit() {
    if (this.misses === 0 || ++this.hits <= hitsForAMiss) return;
    this.misses--;
    this.hits = 0;
  }

  private miss() {
    this.erase();
    this.misses++;
    this.hits = 0;
    setTimeout(() => {
      this.misses = Math.max(0, this.misses - 1);
    }, missHoldsMs);
  }
}
