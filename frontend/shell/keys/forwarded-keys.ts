import type { Window } from "#platform/desktop/contract.ts";
import type { ForwardedShortcut } from "#shared/types/shell-shortcuts.ts";
import type { Clock } from "../clock.ts";
import { TYPED_KEYS_CHANNEL } from "../overlay/panel-keyboard.ts";

/** A view that hangs tells nothing. The client keeps what is typed there a little longer. */
const longestWaitMs = 900;

/**
 * Keys of the program that were pressed in a view. The client gets them only after all that was typed there: what they
 * open would else have the keyboard before the first letters come.
 */
export class ForwardedKeys {
  private readonly waiting: ForwardedShortcut[] = [];
  private hasViewLeft = false;
  private stopTimer: (() => void) | null = null;

  constructor(
    private readonly window: Window,
    private readonly clock: Clock,
  ) {}

  /** The client expects the keyboard first. */
  announce(key: ForwardedShortcut) {
    this.hasViewLeft = false;
    this.window.page.send("focus:lent", key);
  }

  /** The keyboard is on its way to the client. */
  send(key: ForwardedShortcut) {
    this.waiting.push(key);
    if (this.hasViewLeft) void this.flush();
    else this.stopTimer ??= this.clock.after(longestWaitMs, () => void this.flush());
  }

  /** The view has lost the keyboard, and has told what was typed until then. */
  noteLeft() {
    this.hasViewLeft = true;
    void this.flush();
  }

  private async flush() {
    this.stopTimer?.();
    this.stopTimer = null;
    const keys = this.waiting.splice(0);
    if (keys.length === 0) return;
    const { page: client } = this.window;
    const strayKeys = await this.window.takeStrayKeys();
    if (client.isDestroyed()) return;
    client.send(TYPED_KEYS_CHANNEL, strayKeys);
    for (const key of keys) {
      if (key.isForAddress) client.send("tovane:focus-omnibox");
      else client.send("shortcut:forward", key);
    }
  }
}
