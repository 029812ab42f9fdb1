import type { XEvent } from "x11";
import { chordOfAccelerator, chordOfKey } from "../../chords.ts";
import type { TypedKey } from "../../contract.ts";
import { type Grab, type HeldPress, KeyHolder } from "../keys/key-holder.ts";
import { modifierBits, XLayout } from "./x-layout.ts";
import type { XServer } from "./x-server.ts";

interface Chords {
  held: (keyof typeof modifierBits)[];
  keys: string;
}

/**
 * All of Chromium's on Linux, but those that the window manager takes. F7 and F10 are missing, too: by these, input methods
 * write katakana and Latin letters, and `muteBrowserKeys` keeps them from Chromium.
 */
const browserChords: Chords[] = [
  { held: ["control"], keys: "d e f g h j k l n o p r s t u w 0 1 2 3 4 5 6 7 8 9 + - =" },
  { held: ["control"], keys: "Tab PageUp PageDown F4 F5" },
  { held: ["control", "shift"], keys: "a b c d g i j m n o p r t w + - = Tab Delete" },
  { held: ["alt"], keys: "1 2 3 4 5 6 7 8 9 d e f ArrowLeft ArrowRight Home" },
  { held: ["alt", "shift"], keys: "a i t" },
  { held: [], keys: "F1 F3 F5 F6 F11 F12 BrowserBack BrowserForward BrowserRefresh" },
  { held: [], keys: "BrowserHome BrowserSearch BrowserFavorites Close New" },
  { held: ["shift"], keys: "F3 F5 F6 Escape" },
];

export interface HeldKey extends TypedKey {
  /** The user has not let it go since it came last. */
  isRepeat: boolean;
}

/** Answers whether the input method is to get it, which composes there. */
export type PressHeldKey = (key: HeldKey) => Promise<boolean>;

/**
 * Chromium's own commands never reach it, whatever in a window has the keyboard: the program gets them instead. So it does
 * with the chords that it takes from all other programs.
 */
export class XChords {
  private readonly windows = new Map<number, PressHeldKey>();
  /** From all programs, by their names. */
  private readonly taken = new Map<string, () => unknown>();
  private readonly holder = new KeyHolder(
    (press) => this.press(press),
    () => this.grabAll(),
  );
  private layout: Promise<XLayout>;
  private readonly pings = new Map<number, () => void>();
  private lastPing = 0;

  private constructor(
    private readonly server: XServer,
    private readonly protocols: number,
    private readonly ping: number,
  ) {
    this.layout = XLayout.read(server);
    server.on((event) => this.receive(event));
  }

  /** The connection has to hear of the windows on the root. */
  static async open(server: XServer): Promise<XChords> {
    const names = ["WM_PROTOCOLS", "_NET_WM_PING"];
    const [protocols = 0, ping = 0] = await Promise.all(names.map((name) => server.atom(name)));
    return new XChords(server, protocols, ping);
  }

  hold(window: number, press: PressHeldKey) {
    this.windows.set(window, press);
    void this.grab(window, browserChords);
  }

  /** In whatever program it is pressed. Answers what gives it back; null when another program has it. */
  async take(accelerator: string, press: () => unknown): Promise<(() => void) | null> {
    const chord = chordOfAccelerator(accelerator);
    const giveBack = () => {
      this.taken.delete(chord);
      void this.grabTaken();
    };
    this.taken.set(chord, press);
    if (await this.grabTaken()) return giveBack;
    giveBack();
    return null;
  }

  private grabTaken(): Promise<boolean> {
    const chords = Array.from(this.taken.keys(), (chord) => {
      const held = chord.split("+") as Chords["held"];
      return { held, keys: held.pop() ?? "" };
    });
    return this.grab(this.server.root, chords);
  }

  /** Answers whether all of them were free. */
  private async grab(window: number, chords: Chords[]): Promise<boolean> {
    const layout = await this.layout;
    const grabs = chords.flatMap(({ held, keys }) => {
      const modifiers = held.reduce((bits, name) => bits | modifierBits[name], 0);
      const keycodes = keys.split(" ").flatMap((key) => layout.keycodesOf(key));
      return keycodes.map((keycode): Grab => [modifiers, keycode]);
    });
    return this.holder.hold(window, grabs);
  }

  private grabAll() {
    for (const window of this.windows.keys()) void this.grab(window, browserChords);
    if (this.taken.size > 0) void this.grabTaken();
  }

  private async press({ window, keycode, state, isRepeat }: HeldPress): Promise<boolean> {
    const key = (await this.layout).keyOf(keycode, state);
    if (window !== this.server.root) await this.catchUp(window);
    else if (!isRepeat) await this.taken.get(chordOfKey(key))?.();
    return (await this.windows.get(window)?.({ ...key, isRepeat })) === true;
  }

  /** Resolves when Chromium has taken all keys that were pressed before. A busy one is behind. */
  private catchUp(window: number): Promise<void> {
    const number = ++this.lastPing;
    const values = [this.ping, number, window, 0, 0];
    const toOwner = 0;
    this.server.tell("SendClientMessage", window, window, this.protocols, 32, values, toOwner);
    return new Promise((resolve) => this.pings.set(number, resolve));
  }

  private receive({ name, wid, data: [message, answered = 0] = [] }: XEvent) {
    if (name === "DestroyNotify") this.windows.delete(wid);
    if (name === "MappingNotify") {
      this.layout = XLayout.read(this.server);
      this.grabAll();
    }
    if (name !== "ClientMessage" || message !== this.ping) return;
    for (const [number, resolve] of this.pings) {
      if (number > answered) continue;
      this.pings.delete(number);
      resolve();
    }
  }
}
