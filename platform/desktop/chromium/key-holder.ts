import { type ChildProcess, spawn } from "node:child_process";
import { setTimeout as wait } from "node:timers/promises";
import type * as X11 from "x11";
import { packagePath } from "../packages.ts";
import { scriptOf } from "./injected.ts";

/** No key waits longer for what another one does. */
const longestHoldMs = 1000;

/** A program that has not even said so by then stands still. */
const longestAnswerMs = 1200;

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
  /** 0 when another is about to follow. */
  pressedAt: number;
}

type Request =
  | { window: number; grabs: Grab[]; number: number }
  | { holdNow: number; number: number }
  | { done: number };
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

  /** As after a press in the window. Resolves when no key reaches it any more. */
  async holdNow(window: number) {
    if (!this.process?.connected) return;
    const number = ++this.lastRequest;
    tell(this.process, { holdNow: window, number });
    await new Promise((resolve) => this.answers.set(number, resolve));
  }

  private start(): ChildProcess {
    const script = scriptOf(runKeyHolder, packagePath("x11"), longestAnswerMs);
    const child = spawn(process.execPath, ["-e", script], {
      stdio: ["ignore", "ignore", "inherit", "ipc"],
      // Control+Z in the program's terminal would stop it too, and with it the keyboard.
      detached: true,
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
    // A chord has a time of its own to act. Clicks on a page that hangs must not hold the keys of all programs in turn.
    const isLate = "pressedAt" in press ? wait(longestHoldMs) : null;
    this.lastPress = this.lastPress
      .then(() => Promise.race([this.press(press), isLate ?? wait(longestHoldMs)]))
      .catch(console.error);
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
  const [clicks, crossings, toInside, byPointer] = [4 | 8, 0x30, 2, 0];
  const [now, firstButton, goOn, replayPointer, tellNextKey] = [0, 1, 0, 2, 4];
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
    /** Each with its chords. */
    const windows = new Map<number, Set<string>>();
    /** The window below the pointer, if it is one of the program's. */
    let below = 0;
    /** The one that was pressed, while the keyboard is held for that. */
    let pressed = 0;
    /** The window that was pressed last, and where it lies on the screen. */
    let place = { wid: 0, destX: 0, destY: 0 };
    /** The next press waits for what was typed before it. */
    let stopsPresses = false;
    /** What the first button has done since, and the program has not heard of. */
    const waiting: X11.XEvent[] = [];
    /** The last of these is for another window. Only the server can pass that on, and the pointer waits with it. */
    let hasStopped = false;
    /** The program is done with all that the last press has led to. */
    let hasSettled = false;
    /** Nothing is left to wait for but what was typed before it. */
    let isDue = false;
    const typedBefore: X11.XEvent[] = [];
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
    /** What the user has under the fingers, whatever the server still keeps back. */
    const down = new Set<number>();
    /** The program is done, but what follows from a press may take longer. Another one has to wait for that. */
    const settle = () => {
      if (waiting.length === 0 || hasSettled) return letGo();
      hasSettled = true;
      process.send?.({ number: ++lastPress, window: pressed, pressedAt: 0 });
    };
    const letGo = () => {
      clearTimeout(timer);
      if (waiting.length > 0) {
        isDue = true;
        if (!isTelling) return passOn();
        timer = setTimeout(passOn, shortHoldMs);
        return;
      }
      if (!stopsPresses) return returnKeys();
      // A press that were still stopped then would be older than what the server hands out.
      pointer.UngrabButton?.(root, firstButton, allModifiers);
      pointer.GetInputFocus?.(() => {
        // The keyboard has been returned already, and a chord may hold it since.
        if (!stopsPresses) return;
        stopsPresses = false;
        if (waiting.length === 0) return returnKeys();
        // What was typed since then still waits.
        stopPresses();
        waitForProgram();
        settle();
      });
    };
    const returnKeys = () => {
      pressed = 0;
      // After `AllowEvents` a letter would be lost that is pressed while the chord is still down.
      tell("UngrabKeyboard", now);
    };

    const waitForProgram = () => {
      clearTimeout(timer);
      timer = setTimeout(letGo, hasStopped ? shortHoldMs : longestMs);
    };
    /**
     * A key that was let go while the keyboard was held is still down for the server, which keeps the release back. It would
     * repeat the key, and never stop. Whoever takes the key's right to repeat ends that too.
     */
    const endRepeat = () =>
      keys?.GetControls?.(keys.UseCoreKbd, (_: unknown, found?: { perKeyRepeat: number[] }) => {
        if (!found) return;
        keys?.SetRepeats?.(found.perKeyRepeat.map(() => 0));
        keys?.SetRepeats?.(found.perKeyRepeat);
      });
    const findBelow = (parent = root) =>
      tell("QueryPointer", parent, (_: unknown, found?: { child: number }) => {
        if (found && windows.has(found.child)) below = found.child;
        else if (found?.child) findBelow(found.child);
      });
    /** The press itself goes its usual way, and so does all that the pointer does, as long as nothing is typed. */
    const holdAfterPress = (window = below, pressedAt = Date.now()) => {
      if (isAwaited) return;
      // What is typed next is for another program.
      if (!window) return pressed && !stopsPresses ? letGo() : undefined;
      const isHeld = pressed !== 0;
      pressed = window;
      hasSettled = false;
      tell("TranslateCoordinates", window, root, 0, 0, (_: unknown, found?: typeof place) => {
        place = { ...place, ...found, wid: window };
      });
      tell("GrabKeyboard", pressed, byWindow, now, flowing, stopped, () => {
        if (!isHeld) keptBack.clear();
      });
      process.send?.({ number: ++lastPress, window: pressed, pressedAt });
      waitForProgram();
    };
    /**
     * Else the next press would overtake what was typed before it. The server would pass it on with the place where the
     * pointer is by then, so that goes on, and the program gets the press from here.
     */
    const stopPresses = () => {
      if (!pressed || stopsPresses) return;
      stopsPresses = true;
      for (const lock of locks) {
        pointer.GrabButton?.(root, byWindow, clicks, stopped, flowing, 0, 0, firstButton, lock);
      }
    };
    /**
     * What is typed from now on is for whatever was pressed just now, so the server hands out the rest, one by one. Anything
     * later than the press would stop the pointer for good: the server then takes the answer of the window manager, which
     * looks at each press too, for one that is out of date.
     */
    const takeTyped = () => {
      const [press] = waiting;
      if (!press) return;
      const isBefore = [...keptBack.values()].some((time) => !isLater(time, press.time));
      isTelling = isBefore;
      if (isBefore) return void tell("AllowEvents", tellNextKey, now);
      if (isDue) passOn();
    };
    const passOn = () => {
      const press = waiting.shift();
      // The answer of the program may come together with the end of its time.
      if (!press) return;
      isTelling = isDue = false;
      waitForProgram();
      for (const key of typedBefore.splice(0)) {
        const { name, keycode, buttons: state } = key;
        const isChord = windows.get(pressed)?.has(`${state & heldModifiers} ${keycode}`);
        if (!isChord) send(key);
        else if (name === "KeyPress") {
          process.send?.({ number: ++lastPress, window: pressed, keycode, state, isRepeat: false });
        }
      }
      if (hasStopped && waiting.length === 0) {
        hasStopped = false;
        holdAfterPress();
        pointer.AllowEvents?.(replayPointer, now);
        // What is typed there is for another program.
        if (below) return;
        clearTimeout(timer);
        timer = setTimeout(letGo, shortHoldMs);
        return;
      }
      holdAfterPress(pressed);
      send(press);
      const release = waiting.shift();
      if (release) send(release);
      // The button is still down, and what it does goes its usual way.
      else pointer.UngrabPointer?.(now);
      takeTyped();
    };
    const send = (event: X11.XEvent) => tell("SendEvent", event.wid, 0, 0, event);

    for (const connection of [client, pointer]) {
      // A window may have gone.
      connection.on("error", () => {});
      connection.on("end", () => process.exit());
    }
    pointer.on("event", (event) => {
      const { name, rootx, rooty } = event;
      if (!/^Button/.test(name)) return;
      const { wid, destX, destY } = place;
      const click = { ...event, wid, x: rootx - destX, y: rooty - destY };
      // The release of a press which has just been passed on.
      if (name === "ButtonRelease" && waiting.length === 0) return send(click);
      if (name === "ButtonPress") {
        if (!pressed) return pointer.AllowEvents?.(replayPointer, now);
        hasStopped = below !== pressed;
        if (hasStopped) waitForProgram();
        else pointer.AllowEvents?.(goOn, now);
      }
      waiting.push(click);
      if (waiting.length > 1) return;
      isTelling = true;
      // By then all that was typed before it is known.
      tell("GetInputFocus", takeTyped);
    });
    client.on("event", (event) => {
      const { name, wid: window, detail, mode, keycode, buttons: state } = event;
      const { deviceId, sourceId } = event;
      if (name === "XIRawKeyRelease" && detail === keyDown) keyDown = 0;
      // The server repeats them for the keyboard that all devices share, as late as it hands them out.
      if (/^XIRawKey/.test(name) && deviceId === sourceId) {
        if (name === "XIRawKeyPress") down.add(detail);
        else down.delete(detail);
      }
      if (name === "KeyPress" && !down.has(keycode)) endRepeat();
      if (name === "EnterNotify") below = window;
      const isLeft = name === "LeaveNotify" && mode === byPointer && detail !== toInside;
      if (isLeft && window === below) below = 0;
      // Buttons after the third are of the wheel. Only the first is ever stopped.
      const isHeldFor = detail <= 3 && !(stopsPresses && detail === firstButton);
      if (name === "XIRawButtonPress" && isHeldFor) holdAfterPress();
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
      const setRepeats = (perKeyRepeat: number[]) => {
        const request = Buffer.alloc(100);
        request.set([Number(found.majorOpcode), 7, request.length / 4, 0]);
        request.writeUInt16LE(Number(found.UseCoreKbd), 4);
        request.writeUInt32LE(2 ** 30, 32);
        request.set(perKeyRepeat, 68);
        return request;
      };
      client.importRequestsFromTemplates?.(found, { SetRepeats: [setRepeats] });
    });
    client.require("xinput", (_, input) =>
      input.XISelectEvents?.(root, [
        { deviceId: allMasters, mask: ["RawButtonPress"] },
        // Only these tell of a key while the server keeps it back.
        { deviceId: allDevices, mask: ["RawKeyPress", "RawKeyRelease"] },
      ]),
    );
    process.on("message", (request: Request) => {
      if ("done" in request) {
        // Each has a time of its own.
        if (request.done !== lastPress) return void (pressed && waitForProgram());
        isAwaited = false;
        return settle();
      }
      if ("holdNow" in request) {
        holdAfterPress(request.holdNow, 0);
        const { number } = request;
        return tell("GetInputFocus", () => process.send?.({ number, areFree: true }));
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
