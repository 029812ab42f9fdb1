import { flushSync } from "react-dom";
import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";

/** Control+L in a web page leads into the address field above it. */
export function followAddressKey({ browser, panes, shortcut }: AppRuntime): Disposer | null {
  const enter = () => {
    const { activeTab: tab } = panes.activePane.tabs;
    // A film in full screen hides the field, and keeps its keys.
    if (tab?.type !== "browser" || tab.browserTabId === browser.htmlFullScreenTabId) return;
    // The keyboard also follows whoever writes there already.
    const isWriting = tab.addressBarFocused;
    // A window in full screen has the field only from now on.
    flushSync(() => tab.setAddressBarFocused(true));
    const bar = document.querySelector(`[data-browser-toolbar="${tab.id}"]`);
    const field = bar?.querySelector("input");
    field?.focus({ preventScroll: true });
    if (!isWriting) field?.select();
  };
  const focus = window.tovane?.focus;
  return focus?.onFocusOmnibox(() => shortcut.borrowedKeyboard.carryOut(enter)) ?? null;
}
