import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import { enterAddressField } from "../../tabs/browser/enter-address-field.ts";

/** Control+L in a web page leads into the address field above it. */
export function followAddressKey({ browser, panes, shortcut }: AppRuntime): Disposer | null {
  const enter = () => {
    const { activeTab: tab } = panes.activePane.tabs;
    // A film in full screen hides the field, and keeps its keys.
    if (tab?.type !== "browser" || tab.browserTabId === browser.htmlFullScreenTabId) return;
    // The keyboard also follows whoever writes there already.
    const isWriting = tab.addressBarFocused;
    const field = enterAddressField(tab);
    if (!isWriting) field?.select();
  };
  const focus = window.tovane?.focus;
  return focus?.onFocusOmnibox(() => shortcut.borrowedKeyboard.carryOut(enter)) ?? null;
}
