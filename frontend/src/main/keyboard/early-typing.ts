import { reaction } from "mobx";
import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { tabAwaitingField } from "#shared/runtime/browser/tab/tab-awaiting-field.ts";
import type { TerminalTab } from "#shared/runtime/computers/terminal/terminal-tab.ts";
import { leaveFocus } from "#shared/runtime/ground/page/focus.ts";
import { writesSign } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";

/** What is typed for an address or a new terminal while its view is still on its way goes there, not into the message. */
export function keepEarlyTyping(runtime: AppRuntime): Disposer {
  const tabAwaiting = () => tabAwaitingField(runtime) ?? terminalAwaitingView(runtime);
  const onKeyDown = (event: KeyboardEvent) => {
    const tab = tabAwaiting();
    if (!tab || event.isComposing) return;
    const { key } = event;
    const isChord = event.ctrlKey || event.metaKey || event.altKey;
    const isEdit = !isChord && (key === "Enter" || key === "Backspace");
    if (!isEdit && !writesSign(event)) return;
    if (tab.type === "terminal") tab.typeEarly(key);
    else typeAddress(tab, key);
    event.preventDefault();
    event.stopPropagation();
  };
  // After those of the window, which may still wait for earlier letters.
  document.addEventListener("keydown", onKeyDown, { capture: true });
  // An input method would write into the message all the same.
  const stopLeaving = reaction(tabAwaiting, (tab) => tab && leaveFocus());
  return () => {
    document.removeEventListener("keydown", onKeyDown, { capture: true });
    stopLeaving();
  };
}

function typeAddress(tab: BrowserTab, key: string) {
  const typed = tab.isAddressTyped ? tab.inputUrl : "";
  if (key === "Enter") void tab.openTypedAddress();
  else tab.setInputUrl(key === "Backspace" ? typed.slice(0, -1) : typed + key);
}

function terminalAwaitingView({ panes }: AppRuntime): TerminalTab | null {
  const { activeTab: tab } = panes.activePane.tabs;
  if (tab?.type !== "terminal" || !tab.isAskedFor || !panes.isTabShown(tab.id)) return null;
  const layer = document.querySelector(`[data-tab-content][data-tab-id="${CSS.escape(tab.id)}"]`);
  return layer?.hasChildNodes() ? null : tab;
}
