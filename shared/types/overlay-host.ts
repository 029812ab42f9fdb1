import type {
  OverlayEvent,
  OverlayHostBounds,
  PanelCloseReason,
  PanelPatch,
  PanelSpec,
} from "./overlay.ts";
import type { HostWindow } from "./shell-bridge.ts";
import type { TypedKeysBridge } from "./typed-keys.ts";

type Subscribe<Message> = (listener: (message: Message) => void) => () => void;

/** All that panels know of where they are drawn: in the page itself, or in a view of their own. */
export interface OverlayHostBridge {
  onOpenPanel: Subscribe<PanelSpec>;
  onClosePanel: Subscribe<{ panelId: string; reason: PanelCloseReason }>;
  onUpdatePanel: Subscribe<PanelPatch>;
  onCloseAll: Subscribe<{ reason: PanelCloseReason }>;
  onHostBounds?: Subscribe<OverlayHostBounds>;
  emit(event: OverlayEvent): void;
  /** Whether a pressed key is for the panels; absent where only they could have got it. */
  hasKeyboard?(): boolean;
  /** Absent where all keys reach the same page. */
  typedKeys?: TypedKeysBridge;
  /** The operating system; "web" in an ordinary browser. */
  platform: string;
  /** True when the panels lie in the page that opens them. */
  inline?: boolean;
  /** Copies text where the page itself may not. */
  writeClipboard?(text: string): Promise<void>;
  window?: HostWindow;
}

declare global {
  interface Window {
    /** The host of the panels that this page draws. */
    host?: OverlayHostBridge;
  }
}
