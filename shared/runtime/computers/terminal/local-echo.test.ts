/*
 * Tests `LocalEcho` against a fake screen that gathers all writes in `written` and reports `room`
 * as the free space at the cursor. A fresh echo on fake timers is set up before each test, with
 * its first line already known to echo. Three tests follow single cases by their exact output; the
 * last one feeds in random keys with late answers and compares the final pictures through a real
 * `Screen`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Screen } from "#platform/computer/shells/screen.ts";
import { LocalEcho } from "./local-echo.ts";

let echo: LocalEcho;
let written: string;
let room: number;

beforeEach(() => {
  vi.useFakeTimers();
  written = "";
  room = 80;
  echo = new LocalEcho({
    write: (data) => {
      written += data;
    },
    get roomAtCursor() {
      return room;
    },
  });
  // From here on the line is known to echo.
  type("$");
  // The "$" was not painted when typed, as no line had echoed yet. Its return marks the line, and
  // from then on characters are painted at once.
  echo.writeOutput("$");
  written = "";
});
afterEach(() => vi.useRealTimers());

function type(text: string) {
  // Goes key by key, since a longer text in one piece counts as a paste and is a miss.
  for (const char of text) echo.noteInput(char);
}

test("typed characters show at once, and once", () => {
  type("ls");
  expect(written).toBe("ls");
  // The "l" is on the screen already and is swallowed; of the next output only "\r\n" is left to
  // write.
  echo.writeOutput("l");
  echo.writeOutput("s\r\n");
  expect(written).toBe("ls\r\n");
});

test("nothing shows of a password, nor what would overwrite something", () => {
  type("sudo id\r");
  written = "";
  // Enter has begun a new line of which nothing has come back, so these letters are held but not
  // painted.
  type("sec");
  echo.writeOutput("sudo id\r\nPassword: ");
  type("ret\r");
  // Long enough for the held letters to expire. None was painted, so no erasing is written either,
  // which would give away their number.
  vi.advanceTimersByTime(5000);
  expect(written).toBe("\r\nPassword: ");
  type("$");
  echo.writeOutput("$");
  written = "";
  room = 0;
  type("ls");
  expect(written).toBe("");
});

test("what does not come back goes by itself, and after some misses nothing is painted for a while", () => {
  type("ls");
  vi.advanceTimersByTime(2000);
  // Both letters expire after 2000 ms, and each is taken back with one "\b \b".
  expect(written).toBe("ls\b \b\b \b");
  // Two arrow keys and a paste make three misses, the number at which painting stops.
  for (const key of ["\x1b[A", "\x1b[A", "pasted"]) echo.noteInput(key);
  type("$");
  echo.writeOutput("$");
  written = "";
  type("l");
  expect(written).toBe("");
  // Each miss is forgiven after 5000 ms. The "l" expires meanwhile and the line no longer counts
  // as echoing, so another "$" has to come back first.
  vi.advanceTimersByTime(5000);
  type("$");
  echo.writeOutput("$");
  type("s");
  expect(written).toBe("$s");
});

/** A terminal line as the system edits it, with what it writes back for each key. */
class EditedLine {
  private length = 0;

  press(key: string): string {
    // Control+U erases the whole line, any other key at most one character, and none on an empty
    // line. With a length of 3 that is nine characters, and a third of them is taken off the
    // length below.
    const erased = "\b \b".repeat(key === "\x15" ? this.length : Math.min(1, this.length));
    if (key === "\x15" || key === "\x7f") {
      this.length -= erased.length / 3;
      return erased;
    }
    this.length = key === "\r" ? 0 : this.length + 1;
    return key === "\r" ? "\r\nab> " : key;
  }
}

test("however late the keys come back, the screen ends up the same", async () => {
  const keys = ["a", "b", "a", "b", "a", "b", "\x7f", "\r", "\x15"];
  // A fixed seed gives the same keys and delays on each run, so a failure can be repeated. The
  // first step yields 48271, which modulo 9 is 4, the key "a".
  let seed = 1;
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const runs = Array.from({ length: 100 }, () => {
    const line = new EditedLine();
    const late: string[] = [];
    let all = "";
    written = "";
    for (let step = 0; step < 60; step++) {
      const key = keys[random(keys.length)] ?? "";
      const answer = line.press(key);
      all += answer;
      late.push(answer);
      echo.noteInput(key);
      // About half of the steps release nothing; the others release up to all waiting answers, the
      // oldest first, as a real line would.
      echo.writeOutput(late.splice(0, random(2) * random(late.length + 1)).join(""));
      vi.advanceTimersByTime(random(300));
    }
    echo.writeOutput(late.join(""));
    vi.advanceTimersByTime(5000);
    // All runs share one echo, so it must be emptied and its line unmarked before the next run
    // begins.
    echo.forget();
    return { all, written };
  });
  vi.useRealTimers();
  for (const { all, written } of runs) {
    expect(await screenAfter(written)).toBe(await screenAfter(all));
  }
});

/** The text alone: an erased character leaves a blank. */
async function screenAfter(output: string): Promise<string> {
  const screen = Screen.create({ cols: 80, rows: 24 });
  // The "!" lands where the cursor has ended up, so a misplaced cursor shows even when the text
  // before it is the same.
  screen.write(`${output}!\r\n`, () => {});
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they begin what moves the cursor
  return (await screen.draw()).replace(/\x1b(c|\[[\d;]*[A-Z])/g, "").replace(/ +(?=\r|$)/g, "");
}
