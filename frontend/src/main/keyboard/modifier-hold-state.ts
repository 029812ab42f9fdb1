import { action, observable } from "mobx";
import { Timer } from "#shared/runtime/ground/stores/timer.ts";
import type { ModifierFlags } from "#shared/types/shell-shortcuts.ts";

export interface ModifierKeyInput {
  type: string;
  key: string;
  code?: string;
  metaKey: boolean;
  ctrlKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
}

/** A chord is typed sooner than this, so it makes no numbers flash up. */
const revealDelayMs = 300;

/** Whether the command key is being held by itself, which shows the numbers of the tabs. */
export class ModifierHoldState {
  @observable accessor cmdHeld = false;

  /** Another key has joined; nothing shows until the command key is pressed anew. */
  private interrupted = false;
  private readonly showTimer = new Timer();

  applyKeyboard(input: ModifierKeyInput, isMac: boolean) {
    const { key, code = "" } = input;
    if (input.type === "keydown") {
      const name = isMac ? "Meta" : "Control";
      const isDigit = /^[1-9]$/.test(key) || /^(Digit|Numpad)[1-9]$/.test(code);
      if (key === name || code.startsWith(name)) this.interrupted = false;
      else if (!isDigit) this.interrupt();
    }
    const { metaKey: command, ctrlKey: control, altKey: option, shiftKey: shift } = input;
    this.applyModifierFlags({ command, control, option, shift }, isMac);
  }

  applyModifierFlags({ command, control, option, shift }: ModifierFlags, isMac: boolean) {
    if (!(isMac ? command : control)) this.clear();
    else if (option || shift || (command && control)) this.interrupt();
    else if (!this.interrupted && !this.cmdHeld) {
      this.showTimer.start(revealDelayMs, () => (this.cmdHeld = true));
    }
  }

  clear() {
    this.interrupt();
    this.interrupted = false;
  }

  @action interrupt() {
    this.interrupted = true;
    this.showTimer.stop();
    this.cmdHeld = false;
  }
}

export const modifierHoldState = new ModifierHoldState();
