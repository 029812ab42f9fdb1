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

/** Of a button of the pointer. */
export interface PointerPress {
  number: number;
  window: number;
  pressedAt: number;
}

interface Place {
  x: number;
  y: number;
  time: number;
}

type Request = { window: number; grabs: Grab[]; number: number } | { done: number };
type Answer = HeldPress | PointerPress | { number: number; areFree: boolean };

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
    private readonly press: (press: HeldPress | PointerPress) => unknown,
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
  private async receive(child: ChildProcess, press: HeldPress | PointerPress) {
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
  const [allModifiers, allKeys, allDevices, allMasters] = [0x8000, 0, 0, 1];
  const [byWindow, flowing, stopped] = [0, 1, 0];
  const [presses, crossings, toInside, byPointer] = [4, 0x30, 2, 0];
  const [now, firstButton, replayPointer, tellNextKey] = [0, 1, 2, 4];
  const heldModifiers = 1 | 4 | 8 | 64;

  process.on("disconnect", () => process.exit());
  const connect = () =>
    new Promise<X11.Display>((resolve, reject) => {
      x11.createClient((failure, display) => (failure ? reject(failure) : resolve(display)));
    });
  // Of two grabs by one connection, the later lets go of what the other has stopped.
  Promise.all([connect(), connect()]).then(([{ client, screen }, { client: pointer }]) => {
    const root = screen[0]?.root ?? 0;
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
    let cursor: X11.Requests | undefined;
    /** Each with its chords. */
    const windows = new Map<number, Set<string>>();
    /** The window below the pointer, if it is one of the program's. */
    let below = 0;
    /** The one that was pressed, while the keyboard is held for that. */
    let pressed = 0;
    /** The next press waits for what was typed before it. */
    let stopsPresses = false;
    let hasStopped = false;
    let stoppedAt = 0;
    /** Where the button last went up, while presses are stopped. */
    let release: Place | undefined;
    /** How far the user has the pointer from where it is until that release is passed on. */
    let away: Place | undefined;
    /** Nothing is left to wait for but what was typed before it. */
    let isDue = false;
    let typedBefore: X11.XEvent[] = [];
    /** The server tells what was typed before the press. */
    let isTelling = false;
    /** What it keeps back, each key with its time. */
    const keptBack = new Map<string, number>();
    const nameOf = (isPress: boolean, keycode: number, time: number) =>
      `${isPress} ${keycode} ${time}`;
    /** The numbers of the server's time begin anew now and then. */
    const isLater = (time: number, than: number) => ((time - than) | 0) > 0;
    const shortHoldMs = 100;
    let keyDown = 0;
    let timer: ReturnType<typeof setTimeout> | undefined;
    /** Since then the server has not yet handed out all that it had kept back. */
    let returning = 0;
    const letGo = () => {
      clearTimeout(timer);
      if (hasStopped) {
        isDue = true;
        if (!isTelling) return passOn();
        timer = setTimeout(passOn, shortHoldMs);
        return;
      }
      if (!stopsPresses) return returnKeys();
      // A press that were still stopped then would be older than what the server hands out.
      pointer.UngrabButton?.(root, firstButton, allModifiers);
      pointer.GetInputFocus?.(() => {
        stopsPresses = false;
        if (hasStopped) letGo();
        else if (!isAwaited) returnKeys();
      });
    };
    const returnKeys = () => {
      pressed = 0;
      // After `AllowEvents` a letter would be lost that is pressed while the chord is still down.
      tell("UngrabKeyboard", now);
      returning++;
      tell("GetInputFocus", () => {
        returning--;
      });
    };

    const waitForProgram = () => {
      clearTimeout(timer);
      timer = setTimeout(letGo, returning > 0 ? shortHoldMs : longestMs);
      if (returning === 0) return;
      // It was pressed while the keyboard was held, and the release of a key may be kept back already. The server does not
      // notice that, and would repeat the key, and never stop.
      const holding = timer;
      keys?.GetControls?.(keys.UseCoreKbd, (_: unknown, controls?: { repeatDelay: number }) => {
        if (timer !== holding || !controls) return;
        clearTimeout(timer);
        timer = setTimeout(letGo, Math.min(longestMs, controls.repeatDelay / 2));
      });
    };
    const findBelow = (parent = root) =>
      tell("QueryPointer", parent, (_: unknown, found?: { child: number }) => {
        if (found && windows.has(found.child)) below = found.child;
        else if (found?.child) findBelow(found.child);
      });
    /** The press itself goes its usual way, and so does all that the pointer does, as long as nothing is typed. */
    const holdAfterPress = () => {
      if (!below || isAwaited) return;
      const isHeld = pressed !== 0;
      pressed = below;
      tell("GrabKeyboard", pressed, byWindow, now, flowing, stopped, () => {
        if (!isHeld) keptBack.clear();
      });
      process.send?.({ number: ++lastPress, window: pressed, pressedAt: Date.now() });
      waitForProgram();
    };
    /**
     * Else the next press would overtake what was typed before it. The pointer is not stopped before that: wherever it goes
     * meanwhile, all that it has done would come with its last place.
     */
    const stopPresses = () => {
      if (!pressed || stopsPresses) return;
      stopsPresses = true;
      release = undefined;
      for (const lock of locks) {
        pointer.GrabButton?.(root, byWindow, presses, stopped, flowing, 0, 0, firstButton, lock);
      }
    };
    /**
     * What is typed from now on is for whatever was pressed just now, so the server hands out the rest, one by one. Anything
     * later than the press would stop the pointer for good: the server then takes the answer of the window manager, which
     * looks at each press too, for one that is out of date.
     */
    const takeTyped = () => {
      const isBefore = [...keptBack.values()].some((time) => !isLater(time, stoppedAt));
      if (isBefore) return void tell("AllowEvents", tellNextKey, now);
      isTelling = false;
      if (isDue) passOn();
    };
    /** To the window that was pressed before, as the server would. */
    const passOn = () => {
      // The answer of the program may come together with the end of its time.
      if (!hasStopped) return;
      hasStopped = isTelling = isDue = false;
      clearTimeout(timer);
      for (const key of typedBefore) {
        const { name, keycode, buttons: state } = key;
        const isChord = windows.get(pressed)?.has(`${state & heldModifiers} ${keycode}`);
        if (!isChord) tell("SendEvent", pressed, 0, 0, key);
        else if (name === "KeyPress") {
          process.send?.({ number: ++lastPress, window: pressed, keycode, state, isRepeat: false });
        }
      }
      holdAfterPress();
      passPressOn();
      // What is typed there is for another program.
      if (!below) timer = setTimeout(letGo, shortHoldMs);
    };
    /** The server has the button go up where the pointer is by then, so that goes back there for a moment. */
    const passPressOn = () =>
      findPointer((place) => {
        if (place && release && !isLater(stoppedAt, release.time)) {
          const { x, y, time } = release;
          away = { x: place.x - x, y: place.y - y, time };
          movePointer(-away.x, -away.y);
          // Whatever the server tells of.
          setTimeout(returnPointer, shortHoldMs);
        }
        pointer.AllowEvents?.(replayPointer, now);
      });
    const returnPointer = () => {
      if (away) movePointer(away.x, away.y);
      away = undefined;
    };
    const movePointer = (x: number, y: number) => pointer.WarpPointer?.(0, 0, 0, 0, 0, 0, x, y);
    /** `QueryPointer` doesn't tell where it went while it is stopped. */
    const findPointer = (answer: (place?: Omit<Place, "time">) => void) => {
      if (!cursor) return tell("GetInputFocus", () => answer());
      cursor.GetCursorImage?.((_: unknown, image?: X11.XEvent) => answer(image));
    };

    for (const connection of [client, pointer]) {
      // A window may have gone.
      connection.on("error", () => {});
      connection.on("end", () => process.exit());
    }
    pointer.on("event", ({ name, time }) => {
      if (name !== "ButtonPress") return;
      returnPointer();
      stoppedAt = time;
      if (!pressed) return passPressOn();
      hasStopped = isTelling = true;
      typedBefore = [];
      // By then all that was typed before it is known.
      tell("GetInputFocus", takeTyped);
    });
    client.on("event", (event) => {
      const { name, wid: window, detail, mode, keycode, buttons: state } = event;
      if (name === "XIRawKeyRelease" && detail === keyDown) keyDown = 0;
      if (name === "EnterNotify") below = window;
      const isLeft = name === "LeaveNotify" && mode === byPointer && detail !== toInside;
      if (isLeft && window === below) below = 0;
      // Those after the third are of the wheel. Only the first is ever stopped.
      const isHeldFor = detail <= 3 && !(stopsPresses && detail === firstButton);
      if (name === "XIRawButtonPress" && isHeldFor) holdAfterPress();
      if (name === "XIRawButtonRelease" && detail === firstButton) {
        const { time } = event;
        // The server tells of it again when it passes it on.
        if (time === away?.time) returnPointer();
        else if (stopsPresses && (!release || isLater(time, release.time))) {
          findPointer((place) => {
            release = place && { x: place.x, y: place.y, time };
          });
        }
      }
      if (pressed && /^XIRawKey/.test(name)) {
        keptBack.set(nameOf(name === "XIRawKeyPress", detail, event.time), event.time);
      }
      if (name === "XIRawKeyPress") stopPresses();
      if (isTelling && /^Key/.test(name)) {
        typedBefore.push(event);
        keptBack.delete(nameOf(name === "KeyPress", keycode, event.time));
        return takeTyped();
      }
      if (name !== "KeyPress") return;
      const isRepeat = keycode === keyDown;
      keyDown = keycode;
      process.send?.({ number: ++lastPress, window, keycode, state, isRepeat });
      // The program stands still, and acts on it later.
      if (isAwaited && Date.now() - askedAt > longestMs - shortHoldMs) return letGo();
      if (!isAwaited) askedAt = Date.now();
      isAwaited = true;
      waitForProgram();
    });
    client.require("xkb", (_, found) => {
      keys = found;
    });
    client.require("fixes", (_, found) => {
      cursor = found;
    });
    client.require("xinput", (_, input) =>
      input.XISelectEvents?.(root, [
        { deviceId: allMasters, mask: ["RawButtonPress"] },
        // Only these tell of a key or a button while the server keeps it back.
        { deviceId: allDevices, mask: ["RawKeyPress", "RawKeyRelease", "RawButtonRelease"] },
      ]),
    );
    process.on("message", (request: Request) => {
      if ("done" in request) {
        if (request.done !== lastPress) return;
        isAwaited = false;
        letGo();
        return;
      }
      const { window, grabs, number } = request;
      if (window !== root && !windows.has(window)) {
        tell("ChangeWindowAttributes", window, { eventMask: crossings });
        findBelow();
      }
      windows.set(window, new Set(grabs.map((chord) => chord.join(" "))));
      tell("UngrabKey", window, allKeys, allModifiers);
      const asked = grabs.flatMap(([modifiers, keycode]) =>
        locks.map((lock) => grab(window, byWindow, modifiers | lock, keycode, flowing, stopped)),
      );
      Promise.all(asked).then((free) =>
        process.send?.({ number, areFree: free.every((isFree) => isFree) }),
      );
    });
  });
}
