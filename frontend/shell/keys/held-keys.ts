import type { WebContents } from "#platform/desktop/contract.ts";
import type {
  ForwardedShortcut,
  HeldShortcutRelease,
  HeldShortcutTrigger,
} from "#shared/types/shell-shortcuts.ts";

/** Tells the client of a window about keys that are held while the user chooses, wherever they are let go. */
export class HeldKeys {
  private source: Omit<HeldShortcutTrigger, "phase" | "key" | "input"> | null = null;

  constructor(private readonly client: WebContents) {}

  trigger(bindingId: string, key: string, input: ForwardedShortcut) {
    const { sourceSurface, browserTabId } = input;
    this.source = { bindingId, sourceSurface, browserTabId };
    this.tell({ phase: "trigger", ...this.source, key, input });
  }

  /** Without a key when the window has lost the keyboard, and will not hear of it. */
  release(releasedKey?: string) {
    const { source } = this;
    this.source = null;
    if (source) this.tell({ phase: "release", ...source, releasedKey });
  }

  private tell(event: HeldShortcutTrigger | HeldShortcutRelease) {
    if (!this.client.isDestroyed()) this.client.send("shortcut:held", event);
  }
}
