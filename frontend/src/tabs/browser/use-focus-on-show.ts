import { type RefObject, useEffect } from "react";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import { runtime } from "../../runtime.ts";

/**
 * Gives the keyboard to the web page of a tab that comes to the front, and to that of the open tab when this is pressed
 * in the tab strip, which has no use for it. An empty page leads into its address field. Who writes elsewhere stays there.
 */
export function useFocusOnShow(
  tab: BrowserTab,
  isShown: boolean,
  area: RefObject<HTMLElement | null>,
) {
  const { isEmptyPage } = tab;
  const hasPage = isShown && !tab.showPageErrorOverlay;
  // A tab that was in view before may become the one that the user works in.
  const isActive = runtime.panes.isActivePaneTab(tab.id);
  useEffect(() => {
    if (!hasPage) return;
    const { browser, panes, shortcut } = runtime;
    const enter = () => {
      if (!document.hasFocus() || !panes.isActivePaneTab(tab.id)) return;
      // Its address was opened before there was a field.
      if (shortcut.borrowedKeyboard.awaitsPage) area.current?.focus();
      else if (isEmptyPage) tab.setAddressBarFocused(true);
      // A key that was pressed in another web page leads the keyboard on by itself.
      else if (!shortcut.borrowedKeyboard.isUndecided) {
        shortcut.borrowedKeyboard.awaitLeave();
        browser.focusPage(tab.browserTabId);
      }
    };
    const timer = setTimeout(() => isActive && isFocusNowhere() && enter());
    const onClick = ({ target, ctrlKey, metaKey, shiftKey }: MouseEvent) => {
      const isSelecting = ctrlKey || metaKey || shiftKey;
      if (!isSelecting && (target as Element).closest("[role=tab][aria-selected=true]")) enter();
    };
    document.addEventListener("click", onClick);
    return () => {
      clearTimeout(timer);
      document.removeEventListener("click", onClick);
    };
  }, [tab, hasPage, isActive, isEmptyPage, area]);
}
