/** A key that the shell took from a native view, or from the page itself, for the page's shortcuts. */
export interface ForwardedShortcut {
  type: string;
  key: string;
  code?: string;
  meta?: boolean;
  control?: boolean;
  alt?: boolean;
  shift?: boolean;
  /** Whether a text field of the page had the keyboard. */
  isEditable?: boolean;
  /** It is held, and has been sent before. Only what is pressed in a panel says so. */
  isRepeat?: boolean;
  sourceSurface?: string;
  browserTabId?: string | null;
  /** It leads from a web page into the address field, and is no shortcut. */
  isForAddress?: boolean;
  /** Of one that the shell has announced. The page names it as it asks for the keyboard. */
  number?: number;
}

/** Keys that are held while the user chooses: the shell sees in every view when they are let go. */
export interface HeldShortcutSession {
  id: string;
  triggerKeys: string[];
  releaseKeys: string[];
}

interface HeldShortcutSource {
  bindingId: string;
  sourceSurface?: string;
  browserTabId?: string | null;
}

export interface HeldShortcutTrigger extends HeldShortcutSource {
  phase: "trigger";
  key: string;
  input: ForwardedShortcut;
}

export interface HeldShortcutRelease extends HeldShortcutSource {
  phase: "release";
  releasedKey?: string;
}

/** The modifier keys that are down, as the system sees them. */
export interface ModifierFlags {
  command?: boolean;
  control?: boolean;
  option?: boolean;
  shift?: boolean;
}

/** The part of the shell's bridge that serves the page's shortcuts. */
export interface ShellShortcuts {
  syncShortcutKeys?(keys: string[]): void;
  syncHeldShortcutSessions?(sessions: HeldShortcutSession[]): void;
  onShortcutForward?(listener: (input: ForwardedShortcut) => void): () => void;
  onModifierFlags?(listener: (flags: ModifierFlags) => void): () => void;
  onHeldShortcut?(listener: (event: HeldShortcutTrigger | HeldShortcutRelease) => void): () => void;
}
