import type { ForwardedShortcut } from "./shell-shortcuts.ts";

/** What the active pane of the client's page shows, as far as it says who gets the keyboard. */
export interface RendererFocusState {
  activeTabKind: string | null;
  browserTabId: string | null;
  /** An app whose page is to be seen, and not what it is made of. */
  previewId: string | null;
  /** The address field of the browser tab, which belongs to the client's page. */
  omniboxFocused: boolean;
  /** The web pages that are in view in any pane, and the apps. */
  visibleBrowserTabIds: string[];
  visibleAppPreviewIds: string[];
}

export interface FocusReport extends RendererFocusState {
  /** How many presses in views the page has heard of. After more of them it names a place that the user has left. */
  pressCount: number;
}

/** Only the shell can give a page the keyboard. The client says where it belongs. */
export interface FocusBridge {
  reportState(state: RendererFocusState): void;
  /** The user has asked for something in this page, and goes on there, whatever the active tab shows. */
  workHere(): void;
  /** After a key that a view has handed on: whether what that has opened here has the focus. */
  settle(isTaken: boolean): void;
  /** A key in a view is about to open something here. The keyboard and the key come once they are asked for. */
  onLent(listener: (key: ForwardedShortcut) => void): () => void;
  borrow(key: ForwardedShortcut): void;
  /** Null stands for whichever tab the user is in. */
  onFocusOmnibox(listener: (browserTabId: string | null) => void): () => void;
  /**
   * A view has got the keyboard: a web page, an app, or what an extension shows beside one. Of one that is still to come,
   * the client has the keyboard meanwhile.
   */
  onView(listener: (event: { view: string; isComing: boolean }) => void): () => void;
  /** The user writes on in that view, or else in the one that the active tab shows. Answers false when none does. */
  writeOn(view: string | null): Promise<boolean>;
}
