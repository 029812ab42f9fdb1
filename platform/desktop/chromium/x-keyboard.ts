import { setTimeout } from "node:timers/promises";
import type { XEvent } from "x11";
import { chordOfAccelerator } from "../chords.ts";
import { XServer } from "./x-server.ts";

/** The whole keyboard stands still meanwhile. */
const longestHoldMs = 3000;

const firstKeycode = 8;
const keycodes = 248;
const allKeyboards = 1;
/** Of the things that may change, what the keys write. */
const keysChanged = 1;

const modifierBits: Record<string, number> = { shift: 1, control: 4, alt: 8, meta: 64 };
/** Caps Lock and Num Lock, which must not matter. */
const locks = [0, 2, 16, 2 | 16];

interface TakenChord {
  symbol: number;
  modifiers: number;
  /** 0 while the server has not been asked for it. */
  keycode: number;
  press(): unknown;
}

export type FollowKeys = (keycode: number, isDown: boolean) => void;

/**
 * Keys in whatever program they are pressed. In a Wayland session these are the programs of the X server. It needs a
 * connection of its own, for the events it selects.
 */
export class XKeyboard {
  private readonly followers = new Set<FollowKeys>();
  private readonly taken = new Set<TakenChord>();
  /** A key that repeats while it is held is one press. */
  private heldKey = 0;

  private constructor(
    private readonly server: XServer,
    /** What each key writes, by its code. */
    private symbols: number[][],
  ) {
    server.on((event) => this.receive(event));
  }

  static async open(): Promise<XKeyboard> {
    const server = await XServer.connect();
    const input = await server.extension("xinput");
    const mask = ["RawKeyPress", "RawKeyRelease"];
    input.tell("XISelectEvents", server.root, { deviceId: allKeyboards, mask });
    return new XKeyboard(server, await readSymbols(server));
  }

  writes(keycode: number, symbol: number): boolean {
    return this.symbols[keycode - firstKeycode]?.includes(symbol) === true;
  }

  follow(follower: FollowKeys): () => void {
    this.followers.add(follower);
    return () => this.followers.delete(follower);
  }

  /** Answers what gives the chord back; null when another program has it. */
  async take(accelerator: string, press: () => unknown): Promise<(() => void) | null> {
    const words = chordOfAccelerator(accelerator).split("+");
    const { length, 0: letter = "" } = words.pop() ?? "";
    const symbol = length === 1 ? letter.charCodeAt(0) : 0;
    const modifiers = words.reduce((bits, word) => bits | (modifierBits[word] ?? 0), 0);
    const chord = { symbol, modifiers, keycode: 0, press };
    const giveBack = () => {
      this.taken.delete(chord);
      this.ungrab(chord);
    };
    this.taken.add(chord);
    if (await this.grab(chord)) return giveBack;
    giveBack();
    return null;
  }

  private async grab(chord: TakenChord): Promise<boolean> {
    const { server } = this;
    const keycode = this.keycodeOf(chord.symbol);
    if (!keycode || this.chordOf(keycode)) return false;
    chord.keycode = keycode;
    const [byRoot, flowing, held] = [0, 1, 0];
    const asks = locks.map((lock) =>
      server.ask("GrabKey", server.root, byRoot, chord.modifiers | lock, keycode, flowing, held),
    );
    return Promise.all(asks).then(
      () => true,
      () => false,
    );
  }

  private ungrab({ keycode, modifiers }: TakenChord) {
    const { server } = this;
    if (!keycode) return;
    for (const lock of locks) server.tell("UngrabKey", server.root, keycode, modifiers | lock);
  }

  /** 0 for a key that the keyboard lacks. */
  private keycodeOf(symbol: number): number {
    const index = this.symbols.findIndex((written) => written.includes(symbol));
    return index < 0 ? 0 : firstKeycode + index;
  }

  private chordOf(keycode: number): TakenChord | undefined {
    return [...this.taken].find((chord) => chord.keycode === keycode);
  }

  /** The user has chosen another layout. A chord stays where it is while no key writes its letter. */
  private async readKeysAnew() {
    this.symbols = await readSymbols(this.server);
    const moved = [...this.taken].filter(({ symbol, keycode }) => {
      const now = this.keycodeOf(symbol);
      return now !== 0 && now !== keycode;
    });
    for (const chord of moved) {
      this.ungrab(chord);
      chord.keycode = 0;
    }
    for (const chord of moved) void this.grab(chord);
  }

  private receive({ name, detail, keycode, request }: XEvent) {
    if (name === "MappingNotify" && request === keysChanged) void this.readKeysAnew();
    if (name === "XIRawKeyPress") this.tell(detail, true);
    if (name === "XIRawKeyRelease") {
      if (detail === this.heldKey) this.heldKey = 0;
      this.tell(detail, false);
    }
    if (name === "KeyPress") void this.pressTaken(keycode);
  }

  private tell(keycode: number, isDown: boolean) {
    for (const follower of this.followers) follower(keycode, isDown);
  }

  /** The server keeps all keys back that follow, and hands them to whoever has the keyboard by then. */
  private async pressTaken(keycode: number) {
    const chord = this.heldKey === keycode ? undefined : this.chordOf(keycode);
    this.heldKey = keycode;
    const deadline = new AbortController();
    const { signal } = deadline;
    try {
      await Promise.race([chord?.press(), setTimeout(longestHoldMs, undefined, { signal })]);
    } catch (error) {
      console.error(error);
    }
    deadline.abort();
    this.server.tell("UngrabKeyboard", 0);
  }
}

const readSymbols = (server: XServer) =>
  server.ask<number[][]>("GetKeyboardMapping", firstKeycode, keycodes);
