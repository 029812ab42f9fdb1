import type { AccountsBridge } from "./accounts.ts";
import type { RuntimeErrorsBridge } from "./analytics.ts";
import type { NativeMenuItemSpec } from "./menu.ts";
import type { OverlayBridge } from "./overlay.ts";
import type { DialogBridge, QuitBridge } from "./shell-dialogs.ts";
import type { ShellShortcuts } from "./shell-shortcuts.ts";
import type { AuthBridge } from "./sign-in.ts";
import type { UpdateBridge } from "./updates.ts";
import type { WindowsBridge } from "./windows.ts";

/** What the desktop shell offers a page; a family or call that a shell lacks is skipped. */
export interface ShellBridge extends ShellShortcuts {
  platform?: string;
  windowAppearance?: { nativeGlassEnabled?: boolean; rootOverlayBackground?: string };
  window?: HostWindow;
  accounts?: AccountsBridge;
  auth?: AuthBridge;
  quit?: QuitBridge;
  dialog?: DialogBridge;
  update?: UpdateBridge;
  runtimeErrors?: RuntimeErrorsBridge;
  /** Absent in the page that draws the panels. */
  overlay?: OverlayBridge;
  menu?: {
    /** Answers the id of the chosen item; null when the menu closes without a choice. */
    showContextMenu?(
      items: NativeMenuItemSpec[],
      point: { x: number; y: number },
    ): Promise<string | null>;
  };
  browser?: ViewFamily & { notifyBootOverlayShown?(): void };
  app?: ViewFamily;
  shell?: { setAppFrameUnderlay?(color: string): void };
}

/** The operations of the window that a page sits in. */
export interface HostWindow extends Partial<WindowsBridge> {
  close?(): void;
  minimize?(): void;
  toggleFullScreen?(): void;
  toggleMaximize?(): void;
  /** Maximises or minimises the window, as the system is set to. */
  titleBarDoubleClick?(): void;
  onFullScreenChange?(listener: (isFullScreen: boolean) => void): () => void;
  /** The pointer enters or leaves the left edge of a native view, where the page cannot see it. */
  onEdgePeek?(listener: (isEntering: boolean) => void): () => void;
}

/** Native views lie above the page: while a source suspends them, page content shows there. */
interface ViewFamily {
  setActiveViewSuspended?(source: ViewSuspendSource, suspended: boolean): void;
}

export type ViewSuspendSource = "boot-overlay" | "sync-gate" | "fullscreen-gate" | "app-surface";

declare global {
  interface Window {
    /** Absent in an ordinary browser. */
    tovane?: ShellBridge;
  }
}
