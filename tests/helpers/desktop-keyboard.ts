import { once } from "node:events";
import { WebSocket } from "ws";
import type { DesktopProgram } from "./desktop-program.ts";

const keyCodes: Record<string, number> = {
  ...{ Tab: 9, Enter: 13, Shift: 16, Control: 17, Escape: 27, ArrowLeft: 37, ArrowRight: 39 },
  ...{ F6: 117, F12: 123, ":": 186, "-": 189, ".": 190, "/": 191 },
};

/** The Latin letters in whose places these lie. */
const russianKeys: Record<string, string> = { с: "c", л: "k", д: "l", е: "t", ц: "w" };

const modifierBits: Record<string, number> = { Alt: 1, Control: 2, Shift: 8 };

const longestAnswerMs = 15_000;

/**
 * The driver types into a page of its choice. What is typed here goes to whichever page of the window has the keyboard,
 * as from a user.
 */
export class DesktopKeyboard {
  private lastId = 0;

  private constructor(private readonly socket: WebSocket) {}

  static async of(desktop: DesktopProgram): Promise<DesktopKeyboard> {
    const targets: { type: string; webSocketDebuggerUrl: string }[] = await (
      await fetch(`http://127.0.0.1:${desktop.debugPort}/json/list`)
    ).json();
    const hostPage = targets.find(({ type }) => type === "app");
    if (!hostPage) throw new Error("The program has no window");
    const socket = new WebSocket(hostPage.webSocketDebuggerUrl);
    await once(socket, "open");
    return new DesktopKeyboard(socket);
  }

  /** Without a pause, as the quickest of users. */
  async type(text: string) {
    for (const letter of text) await this.press(letter);
  }

  /** Such as "Control+k". */
  async press(chord: string) {
    await this.down(chord);
    await this.up(chord.split("+").at(-1) ?? "");
  }

  async down(chord: string) {
    const [key = "", ...held] = chord.split("+").reverse();
    const modifiers = held.reduce((bits, name) => bits + (modifierBits[name] ?? 0), 0);
    // A form is sent by the character, and not by the key.
    const character = key === "Enter" ? "\r" : key;
    const text = character.length === 1 && !modifiers ? character : undefined;
    await this.send({ type: text ? "keyDown" : "rawKeyDown", text, modifiers, ...describe(key) });
  }

  async up(key: string) {
    await this.send({ type: "keyUp", ...describe(key) });
  }

  close() {
    this.socket.close();
  }

  private async send(params: object) {
    const id = ++this.lastId;
    this.socket.send(JSON.stringify({ id, method: "Input.dispatchKeyEvent", params }));
    // A key is never answered when the page that it has reached goes at this moment.
    await once(this.socket, "message", { signal: AbortSignal.timeout(longestAnswerMs) }).catch(
      () => {},
    );
  }
}

function describe(key: string) {
  const letter = (russianKeys[key] ?? key).toUpperCase();
  const code = key === " " ? "Space" : key.length === 1 ? `Key${letter}` : key;
  return { key, code, windowsVirtualKeyCode: keyCodes[key] ?? letter.charCodeAt(0) };
}
