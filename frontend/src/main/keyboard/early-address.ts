import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";

/** What is typed for an address while its field is still on its way goes there, not into the message. */
export function keepEarlyAddress({ panes }: AppRuntime): Disposer {
  const onKeyDown = (event: KeyboardEvent) => {
    const { activeTab: tab } = panes.activePane.tabs;
    if (tab?.type !== "browser" || !tab.addressBarFocused || panes.isCovered) return;
    if (document.querySelector(`[data-browser-toolbar="${tab.id}"]`)) return;
    const { key } = event;
    const typed = tab.isAddressTyped ? tab.inputUrl : "";
    if (event.ctrlKey || event.metaKey || event.altKey || event.isComposing) return;
    if (key === "Enter") void tab.openTypedAddress();
    else if (key === "Backspace") tab.setInputUrl(typed.slice(0, -1));
    else if (key.length === 1) tab.setInputUrl(typed + key);
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  // After those of the window, which may still wait for earlier letters.
  document.addEventListener("keydown", onKeyDown, { capture: true });
  return () => document.removeEventListener("keydown", onKeyDown, { capture: true });
}
