/*
 * Lets the program hear keys pressed in other programs, in two ways: a hook that reports every key
 * going down or up to its listeners, and single accelerators taken through XChords. The hook
 * follows one XKeyboard, opened on first use and shared by later starts. Both ways keep promises
 * of the functions that undo them, so stopping or unregistering also works while the setup is
 * still under way.
 */
import type { KeyHook, KeyHookEvent, KeyHookListener } from "../../contract.ts";
import type { XChords } from "../x11/x-chords.ts";
import type { XKeyboard } from "../x11/x-keyboard.ts";

/** By the numbers that the X server has for what they write. Each is its own code for who follows the keys. */
const UiohookKey = { MetaRight: 0xffec, CtrlRight: 0xffe4, Escape: 0xff1b };

/** The program's keys in all other programs. */
export class SystemKeys {
  readonly hook: KeyHook;
  private readonly listeners: Record<KeyHookEvent, Set<KeyHookListener>> = {
    keydown: new Set(),
    keyup: new Set(),
  };
  /**
   * Filled before the display has answered, so a second request for the same accelerator is
   * refused even while the first is pending.
   */
  private readonly shortcuts = new Map<string, Promise<(() => void) | null>>();
  private keyboard: Promise<XKeyboard> | null = null;

  /** Without a display there are none. */
  constructor(
    private readonly hasDisplay: () => boolean,
    private readonly openChords: () => Promise<XChords> | undefined,
  ) {
    let following: Promise<() => void> | null = null;
    this.hook = {
      UiohookKey,
      uIOhook: {
        on: (name, listener) => this.listeners[name].add(listener),
        removeListener: (name, listener) => this.listeners[name].delete(listener),
        start: () => {
          if (this.hasDisplay()) following ??= this.follow();
          following?.catch(tellFailure);
        },
        stop: () => {
          following?.then((stop) => stop()).catch(() => {});
          // Cleared at once, so a start right after it follows anew instead of reusing what is
          // being stopped.
          following = null;
        },
      },
    };
  }

  async register(accelerator: string, press: () => unknown): Promise<boolean> {
    if (this.shortcuts.has(accelerator)) return false;
    const chords = this.openChords();
    const taking = chords
      ? chords.then((chords) => chords.take(accelerator, press))
      : Promise.resolve(() => {});
    this.shortcuts.set(accelerator, taking);
    const isTaken = (await taking.catch(() => null)) !== null;
    // During the wait, an unregister and a new register may have put another promise here, which
    // must stay.
    if (!isTaken && this.shortcuts.get(accelerator) === taking) this.shortcuts.delete(accelerator);
    return isTaken;
  }

  unregister(accelerator: string) {
    this.shortcuts
      .get(accelerator)
      ?.then((giveBack) => giveBack?.())
      .catch(() => {});
    this.shortcuts.delete(accelerator);
  }

  /** Most programs that run never need it. */
  private open(): Promise<XKeyboard> {
    this.keyboard ??= import("../x11/x-keyboard.ts").then(({ XKeyboard }) => XKeyboard.open());
    return this.keyboard;
  }

  private async follow(): Promise<() => void> {
    const keyboard = await this.open();
    const symbols = Object.values(UiohookKey);
    return keyboard.follow((key, isDown) => {
      // A key that writes 0xff1b is reported as 0xff1b whatever its own number; one that writes
      // none of the listed symbols keeps its number.
      const event = { keycode: symbols.find((symbol) => keyboard.writes(key, symbol)) ?? key };
      for (const listener of this.listeners[isDown ? "keydown" : "keyup"]) listener(event);
    });
  }
}

const tellFailure = ({ message }: Error) => console.error(`No keys of other programs: ${message}`);
