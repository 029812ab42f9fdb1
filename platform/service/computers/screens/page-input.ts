import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { LiveSessionInput } from "#shared/types/live-session.ts";

type Mouse = Extract<LiveSessionInput, { kind: "mouse" }>;
type Button = NonNullable<Mouse["button"]>;

/** As systems have it for a double click. */
const clickSpanMs = 500;
const clickSlackPx = 4;

const buttonBits: Record<Button, number> = { left: 1, right: 2, middle: 4 };

const modifierBits: Record<string, number> = { alt: 1, control: 2, meta: 4, shift: 8 };

/** Keys that type nothing, with the codes by which pages and Chromium know them. */
const namedKeys: Record<string, [key: string, keyCode: number, text?: string]> = {
  backspace: ["Backspace", 8],
  tab: ["Tab", 9],
  enter: ["Enter", 13, "\r"],
  escape: ["Escape", 27],
  pageup: ["PageUp", 33],
  pagedown: ["PageDown", 34],
  end: ["End", 35],
  home: ["Home", 36],
  arrowleft: ["ArrowLeft", 37],
  arrowup: ["ArrowUp", 38],
  arrowright: ["ArrowRight", 39],
  arrowdown: ["ArrowDown", 40],
  insert: ["Insert", 45],
  delete: ["Delete", 46],
  ...Object.fromEntries(
    Array.from({ length: 12 }, (_, at) => [`f${at + 1}`, [`F${at + 1}`, 112 + at]]),
  ),
};

/** The user's system may have another key for these than the one on which the page lies. */
const editing: Record<string, string> = {
  a: "selectAll",
  c: "copy",
  x: "cut",
  y: "redo",
  z: "undo",
};

/** Does in a page what a user did on its picture. */
export class PageInput {
  private work = Promise.resolve();
  private heldButtons = 0;
  private lastPress = { at: 0, x: 0, y: 0, button: "", count: 0 };

  constructor(
    private readonly page: DevToolsSession,
    private readonly now: () => number,
  ) {}

  /** All in its order: a paste takes its time. */
  act(input: LiveSessionInput): void {
    this.work = this.work.then(() => this.pass(input));
  }

  private async pass(input: LiveSessionInput): Promise<void> {
    if (input.kind === "mouse") this.moveMouse(input);
    else if (input.kind === "key") this.press(input.keys);
    else if (input.kind === "clipboard") await this.paste(input.text);
    else {
      const { kind, ...wheel } = input;
      this.page.tell("Input.dispatchMouseEvent", { type: "mouseWheel", ...wheel });
    }
  }

  private moveMouse({ action, x, y, button = "left" }: Mouse) {
    // It has come as two presses already.
    if (action === "doubleClick") return;
    if (action === "move") {
      const held = (Object.keys(buttonBits) as Button[]).find(
        (name) => buttonBits[name] & this.heldButtons,
      );
      const buttons = this.heldButtons;
      const move = { type: "mouseMoved", x, y, buttons, button: held ?? "none" } as const;
      this.page.tell("Input.dispatchMouseEvent", move);
      return;
    }
    const isDown = action === "down";
    if (isDown) {
      this.heldButtons |= buttonBits[button];
      this.countPress(x, y, button);
    } else {
      this.heldButtons &= ~buttonBits[button];
    }
    this.page.tell("Input.dispatchMouseEvent", {
      type: isDown ? "mousePressed" : "mouseReleased",
      x,
      y,
      button,
      buttons: this.heldButtons,
      clickCount: this.lastPress.count,
    });
  }

  private countPress(x: number, y: number, button: Button) {
    const last = this.lastPress;
    const at = this.now();
    const isNext =
      last.button === button &&
      at - last.at <= clickSpanMs &&
      Math.hypot(x - last.x, y - last.y) <= clickSlackPx;
    this.lastPress = { at, x, y, button, count: isNext ? last.count + 1 : 1 };
  }

  /** The releases of keys are not sent, so each press is a whole stroke. */
  private press(keys: string[]) {
    const name = keys.at(-1) ?? "";
    const modifiers = keys
      .slice(0, -1)
      .reduce((bits, modifier) => bits | (modifierBits[modifier] ?? 0), 0);
    const isSign = [...name].length === 1;
    const [key, keyCode, typed] = namedKeys[name] ?? [name, isSign ? codeOfSign(name) : 0];
    // Others, such as a modifier alone, do nothing by themselves.
    if (!isSign && !namedKeys[name]) return;
    const isCommand = (modifiers & ~(modifierBits.shift as number)) !== 0;
    const text = isCommand ? undefined : isSign ? name : typed;
    const command = isCommand ? editing[name.toLowerCase()] : undefined;
    const stroke = { key, modifiers, windowsVirtualKeyCode: keyCode };
    this.page.tell("Input.dispatchKeyEvent", {
      type: text ? "keyDown" : "rawKeyDown",
      ...stroke,
      ...(text && { text }),
      ...(command && { commands: [command] }),
    });
    this.page.tell("Input.dispatchKeyEvent", { type: "keyUp", ...stroke });
  }

  /** By way of the clipboard there, so that the page hears of a paste. */
  private async paste(text: string) {
    const expression = `navigator.clipboard.writeText(${JSON.stringify(text)})`;
    const options = { expression, awaitPromise: true, userGesture: true };
    await this.page.send("Runtime.evaluate", options).catch(() => {});
    const stroke = { key: "v", modifiers: modifierBits.control, windowsVirtualKeyCode: 86 };
    this.page.tell("Input.dispatchKeyEvent", {
      type: "rawKeyDown",
      ...stroke,
      commands: ["paste"],
    });
    this.page.tell("Input.dispatchKeyEvent", { type: "keyUp", ...stroke });
  }
}

/** Only letters, digits and the space bar have the code of their sign. */
function codeOfSign(sign: string): number {
  return /[a-z0-9 ]/i.test(sign) ? sign.toUpperCase().charCodeAt(0) : 0;
}
