import { reaction } from "mobx";
import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import { tabAwaitingField } from "#shared/runtime/browser/tab/tab-awaiting-field.ts";
import { leaveFocus } from "#shared/runtime/ground/page/focus.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";

/** What is typed for an address while its field is still on its way goes there, not into the message. */
export function keepEarlyAddress(runtime: AppRuntime): Disposer {
  const onKeyDown = (event: KeyboardEvent) => {
    const tab = tabAwaitingField(runtime);
    if (!tab) return;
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
  // An input method would write into the message all the same.
  const stopLeaving = reaction(
    () => tabAwaitingField(runtime),
    (tab) => tab && leaveFocus(),
  );
  return () => {
    document.removeEventListener("keydown", onKeyDown, { capture: true });
    stopLeaving();
  };
}
