import { type ChildProcess, spawn } from "node:child_process";
import { setTimeout as wait } from "node:timers/promises";
import type * as X11 from "x11";
import { packagePath } from "../packages.ts";
import { scriptOf } from "./injected.ts";

/** A program that takes longer stands still, and no key waits for it. */
const longestHoldMs = 1000;

/** Modifiers and the key's code. */
export type Grab = [modifiers: number, keycode: number];

export interface HeldPress {
  number: number;
  window: number;
  keycode: number;
  /** The modifiers, and which of the user's layouts it was. */
  state: number;
  /** The key is still down. */
  isRepeat: boolean;
}

type Request = { window: number; grabs: Grab[] } | { done: number };

/**
 * Has the display stop the whole keyboard at certain keys, until the program has acted on them. That is done by a process
 * of its own, which goes on when this one stands still. If it ends, the display lets go.
 */
export class KeyHolder {
  private readonly process: ChildProcess;
  private lastPress: Promise<unknown> = Promise.resolve();

  constructor(private readonly press: (press: HeldPress) => Promise<unknown>) {
    const script = scriptOf(runKeyHolder, packagePath("x11"), longestHoldMs);
    this.process = spawn(process.execPath, ["-e", script], {
      stdio: ["ignore", "ignore", "inherit", "ipc"],
    });
    // Without it the keys go where they always went.
    this.process.on("error", () => {});
    this.process.on("message", (press: HeldPress) => this.receive(press));
    this.process.unref();
    this.process.channel?.unref();
  }

  /** In the place of those that the window had. */
  hold(window: number, grabs: Grab[]) {
    this.tell({ window, grabs });
  }

  /** One after the other: Control+W closes the tab that Control+T opens, not the one before it. */
  private async receive(press: HeldPress) {
    const pressing = this.lastPress.then(() => this.press(press)).catch(() => {});
    this.lastPress = Promise.race([pressing, wait(longestHoldMs)]);
    await this.lastPress;
    this.tell({ done: press.number });
  }

  private tell(request: Request) {
    if (this.process.connected) this.process.send(request, () => {});
  }
}

/** Runs in that process, from its text. */
function runKeyHolder(x11Path: string, longestMs: number) {
  const x11: typeof X11 = globalThis.require(x11Path);
  const locks = [0, 2, 16, 2 | 16];
  const [allModifiers, allKeys, allKeyboards] = [0x8000, 0, 1];
  const [byWindow, flowing, held] = [0, 1, 0];

  process.on("disconnect", () => process.exit());
  x11.createClient((failure, display) => {
    if (failure) throw failure;
    const { client, screen } = display;
    const tell = (request: string, ...values: unknown[]) => client[request]?.(...values);
    let lastPress = 0;
    let isAwaited = false;
    let askedAt = 0;
    let keys: X11.Requests | undefined;
    const shortHoldMs = 100;
    let keyDown = 0;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const letGo = () => {
      clearTimeout(timer);
      // After `AllowEvents` a letter would be lost that is pressed while the chord is still down.
      tell("UngrabKeyboard", 0);
    };

    // A window may have gone, and another program may have the key.
    client.on("error", () => {});
    client.on("end", () => process.exit());
    client.on("event", ({ name, wid: window, detail, keycode, buttons: state }) => {
      if (name === "XIRawKeyRelease" && detail === keyDown) keyDown = 0;
      if (name !== "KeyPress") return;
      const isRepeat = keycode === keyDown;
      keyDown = keycode;
      process.send?.({ number: ++lastPress, window, keycode, state, isRepeat });
      // The program stands still, and acts on it later.
      if (isAwaited && Date.now() - askedAt > longestMs) return letGo();
      if (!isAwaited) askedAt = Date.now();
      isAwaited = true;
      clearTimeout(timer);
      timer = setTimeout(letGo, shortHoldMs);
      const holding = timer;
      // The server would repeat a key whose release it keeps back, and never stop.
      keys?.GetControls?.(keys.UseCoreKbd, (_: unknown, controls?: { repeatDelay: number }) => {
        if (timer !== holding || !controls) return;
        clearTimeout(timer);
        timer = setTimeout(letGo, Math.min(longestMs, controls.repeatDelay / 2));
      });
    });
    client.require("xkb", (_, found) => {
      keys = found;
    });
    client.require("xinput", (_, input) =>
      input.XISelectEvents?.(screen[0]?.root, { deviceId: allKeyboards, mask: ["RawKeyRelease"] }),
    );
    process.on("message", (request: Request) => {
      if ("done" in request) {
        if (request.done !== lastPress) return;
        isAwaited = false;
        letGo();
        return;
      }
      const { window, grabs } = request;
      tell("UngrabKey", window, allKeys, allModifiers);
      for (const [modifiers, keycode] of grabs) {
        for (const lock of locks) {
          tell("GrabKey", window, byWindow, modifiers | lock, keycode, flowing, held);
        }
      }
    });
  });
}
