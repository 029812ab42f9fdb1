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

type Request = { window: number; grabs: Grab[]; number: number } | { done: number };
type Answer = HeldPress | { number: number; areFree: boolean };

/**
 * Has the display stop the whole keyboard at certain keys, until the program has acted on them. That is done by a process
 * of its own, which goes on when this one stands still. If it ends, the display lets go, and another begins anew.
 */
export class KeyHolder {
  private process: ChildProcess | null = null;
  private lastPress: Promise<unknown> = Promise.resolve();
  private lastRequest = 0;
  private readonly answers = new Map<number, (areFree: boolean) => void>();

  constructor(
    private readonly press: (press: HeldPress) => unknown,
    /** None is held any more. */
    private readonly holdAnew: () => void,
  ) {}

  /** In the place of those that the window had. Answers whether no other program has any of them. */
  hold(window: number, grabs: Grab[]): Promise<boolean> {
    this.process ??= this.start();
    if (!this.process.connected) return Promise.resolve(false);
    const number = ++this.lastRequest;
    tell(this.process, { window, grabs, number });
    return new Promise((resolve) => this.answers.set(number, resolve));
  }

  private start(): ChildProcess {
    const script = scriptOf(runKeyHolder, packagePath("x11"), longestHoldMs);
    const child = spawn(process.execPath, ["-e", script], {
      stdio: ["ignore", "ignore", "inherit", "ipc"],
    });
    let hasWorked = false;
    // Without it the keys go where they always went.
    child.on("error", () => {});
    child.on("message", (answer: Answer) => {
      hasWorked = true;
      if (!("areFree" in answer)) return void this.receive(child, answer);
      this.answers.get(answer.number)?.(answer.areFree);
      this.answers.delete(answer.number);
    });
    child.on("exit", () => {
      for (const answer of this.answers.values()) answer(false);
      this.answers.clear();
      if (!hasWorked) return;
      this.process = null;
      this.holdAnew();
    });
    child.unref();
    child.channel?.unref();
    return child;
  }

  /** One after the other: Control+W closes the tab that Control+T opens, not the one before it. */
  private async receive(child: ChildProcess, press: HeldPress) {
    const pressing = this.lastPress.then(() => this.press(press)).catch(console.error);
    this.lastPress = Promise.race([pressing, wait(longestHoldMs)]);
    await this.lastPress;
    tell(child, { done: press.number });
  }
}

function tell(child: ChildProcess, request: Request) {
  if (child.connected) child.send(request, () => {});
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
    const grab = (...values: unknown[]) =>
      new Promise<boolean>((resolve) => {
        tell("GrabKey", ...values, (failure: unknown) => {
          resolve(!failure);
          return true;
        });
      });
    let lastPress = 0;
    let isAwaited = false;
    let askedAt = 0;
    let keys: X11.Requests | undefined;
    const shortHoldMs = 100;
    let keyDown = 0;
    let timer: ReturnType<typeof setTimeout> | undefined;
    /** Since then the server has not yet handed out all that it had kept back. */
    let returning = 0;
    const letGo = () => {
      clearTimeout(timer);
      // After `AllowEvents` a letter would be lost that is pressed while the chord is still down.
      tell("UngrabKeyboard", 0);
      returning++;
      tell("GetInputFocus", () => void returning--);
    };

    // A window may have gone.
    client.on("error", () => {});
    client.on("end", () => process.exit());
    client.on("event", ({ name, wid: window, detail, keycode, buttons: state }) => {
      if (name === "XIRawKeyRelease" && detail === keyDown) keyDown = 0;
      if (name !== "KeyPress") return;
      const isRepeat = keycode === keyDown;
      keyDown = keycode;
      process.send?.({ number: ++lastPress, window, keycode, state, isRepeat });
      // The program stands still, and acts on it later.
      if (isAwaited && Date.now() - askedAt > longestMs - shortHoldMs) return letGo();
      if (!isAwaited) askedAt = Date.now();
      isAwaited = true;
      clearTimeout(timer);
      timer = setTimeout(letGo, returning > 0 ? shortHoldMs : longestMs);
      if (returning === 0) return;
      // It was pressed while the keyboard was held, and its release is kept back already. The server does not notice that,
      // and would repeat the key, and never stop.
      const holding = timer;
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
      const { window, grabs, number } = request;
      tell("UngrabKey", window, allKeys, allModifiers);
      const asked = grabs.flatMap(([modifiers, keycode]) =>
        locks.map((lock) => grab(window, byWindow, modifiers | lock, keycode, flowing, held)),
      );
      Promise.all(asked).then((free) =>
        process.send?.({ number, areFree: free.every((isFree) => isFree) }),
      );
    });
  });
}
