import type {
  HeldShortcutRelease,
  HeldShortcutSession,
  HeldShortcutTrigger,
} from "../../../types/shell-shortcuts.ts";
import type { Disposer } from "../stores/disposers.ts";
import { oncePerTurn } from "./once-per-turn.ts";
import { normalizeShortcutKey } from "./shortcut-keys.ts";

export interface HeldShortcutBinding extends HeldShortcutSession {
  onTrigger(event: HeldShortcutTrigger): void;
  onRelease(event: HeldShortcutRelease): void;
}

/**
 * Chords that are held while the user chooses, as in a switcher. The shell watches them, since the
 * key may be let go in any of its views.
 */
export class HeldShortcuts {
  private readonly bindings = new Map<string, HeldShortcutBinding>();

  private readonly sync = oncePerTurn(() => {
    const sessions = Array.from(this.bindings.values(), ({ id, triggerKeys, releaseKeys }) => ({
      id,
      triggerKeys,
      releaseKeys,
    }));
    globalThis.window?.tovane?.syncHeldShortcutSessions?.(sessions);
  });

  constructor(private readonly focusBrowserTab: (browserTabId: string) => void) {}

  register(binding: HeldShortcutBinding): Disposer {
    this.bindings.set(binding.id, {
      ...binding,
      triggerKeys: binding.triggerKeys.map((key) => normalizeShortcutKey(key)),
      releaseKeys: binding.releaseKeys.map((key) => key.toLowerCase()),
    });
    this.sync();
    return () => {
      if (this.bindings.delete(binding.id)) this.sync();
    };
  }

  handle(event: HeldShortcutTrigger | HeldShortcutRelease) {
    const binding = this.bindings.get(event.bindingId);
    if (!binding) return;
    // By the release the page has its choice already, as it hears of that key itself.
    if (event.phase === "release") return binding.onRelease(event);
    if (event.browserTabId) this.focusBrowserTab(event.browserTabId);
    binding.onTrigger(event);
  }
}
