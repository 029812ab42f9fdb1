import { flushSync } from "react-dom";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";

export function enterAddressField(tab: BrowserTab): HTMLInputElement | null {
  // A window in full screen has the field only from now on.
  flushSync(() => tab.setAddressBarFocused(true));
  const field = document.querySelector<HTMLInputElement>(
    `[data-browser-toolbar="${tab.id}"] input`,
  );
  field?.focus({ preventScroll: true });
  return field;
}
