import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";

/** Control+L in a web page leads into the address field above it, which selects its text then. */
export function followAddressKey({ panes, shortcut }: AppRuntime): Disposer | null {
  const enter = () => {
    const { activeTabId } = panes.activePane.tabs;
    const bar = document.querySelector(`[data-browser-toolbar="${activeTabId}"]`);
    bar?.querySelector("input")?.focus({ preventScroll: true });
  };
  const focus = window.tovane?.focus;
  return focus?.onFocusOmnibox(() => shortcut.borrowedKeyboard.carryOut(enter)) ?? null;
}
