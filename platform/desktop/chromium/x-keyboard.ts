import { setTimeout } from "node:timers/promises";
import type { XEvent } from "x11";
import { chordOfAccelerator } from "../chords.ts";
import { XServer } from "./x-server.ts";

/** The whole keyboard stands still meanwhile. */
const longestHoldMs = 1000;

const firstKeycode = 8;
const keycodes = 248;
const allKeyboards = 1;

const modifierBits: Record<string, number> = { shift: 1, control: 4, alt: 8, meta: 64 };
/** Caps Lock and Num Lock, which must not matter. */
const locks = [0, 2, 16, 2 | 16];

export type FollowKeys = (keycode: number, isDown: boolean) => void;

/**
 * Keys in whatever program they are pressed. In a Wayland session these are the programs of the X server. It needs a
 * connection of its own, for the events it selects.
 */
export class XKeyboard {
  private readonly followers = new Set<FollowKeys>();
  private readonly taken = new Map<number, () => unknown>();
  /** A key that repeats while it is held is one press. */
  private heldKey = 0;

  private constructor(
    private readonly server: XServer,
    /** What each key writes, by its code. */
    private readonly symbols: number[][],
  ) {
    server.on((event) => this.receive(event));
  }

  static async open(): Promise<XKeyboard> {
    const server = await XServer.connect();
    const input = await server.extension("xinput");
    const mask = ["RawKeyPress", "RawKeyRelease"];
    input.tell("XISelectEvents", server.root, { deviceId: allKeyboards, mask });
    const symbols = await server.ask<number[][]>("GetKeyboardMapping", firstKeycode, keycodes);
    return new XKeyboard(server, symbols);
  }

  /** 0 for a key that the keyboard lacks. */
  keycodeOf(symbol: number): number {
    const index = this.symbols.findIndex((written) => written.includes(symbol));
    return index < 0 ? 0 : firstKeycode + index;
  }

  follow(follower: FollowKeys): () => void {
    this.followers.add(follower);
    return () => this.followers.delete(follower);
  }

  /** Answers what gives the chord back; null when another program has it. */
  async take(accelerator: string, press: () => unknown): Promise<(() => void) | null> {
    const { server } = this;
    const words = chordOfAccelerator(accelerator).split("+");
    const { length, 0: letter = "" } = words.pop() ?? "";
    const keycode = length === 1 ? this.keycodeOf(letter.charCodeAt(0)) : 0;
    const modifiers = words.reduce((bits, word) => bits | (modifierBits[word] ?? 0), 0);
    if (!keycode || this.taken.has(keycode)) return null;
    const giveBack = () => {
      this.taken.delete(keycode);
      for (const lock of locks) server.tell("UngrabKey", server.root, keycode, modifiers | lock);
    };
    this.taken.set(keycode, press);
    const [byRoot, flowing, held] = [0, 1, 0];
    try {
      const grab = (lock: number) =>
        server.ask("GrabKey", server.root, byRoot, modifiers | lock, keycode, flowing, held);
      await Promise.all(locks.map(grab));
      return giveBack;
    } catch {
      giveBack();
      return null;
    }
  }

  private receive({ name, detail, keycode }: XEvent) {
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
    const press = this.heldKey === keycode ? undefined : this.taken.get(keycode);
    this.heldKey = keycode;
    const deadline = new AbortController();
    const { signal } = deadline;
    try {
      await Promise.race([press?.(), setTimeout(longestHoldMs, undefined, { signal })]);
    } catch (error) {
      console.error(error);
    }
    deadline.abort();
    this.server.tell("UngrabKeyboard", 0);
  }
}
