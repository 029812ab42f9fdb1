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
  const follow = (browserTabId: string | null) => {
    const { activeTab: tab } = panes.activePane.tabs;
    // On a busy machine the user may have closed that tab since, and be in the page of the next.
    const isLate = tab?.type === "browser" && browserTabId && tab.browserTabId !== browserTabId;
    if (!isLate) shortcut.borrowedKeyboard.carryOut(enter);
  };
  return window.tovane?.focus?.onFocusOmnibox(follow) ?? null;
}
