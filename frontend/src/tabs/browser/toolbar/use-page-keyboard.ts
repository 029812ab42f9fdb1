import { when } from "mobx";
import { type MouseEvent, useEffect, useRef } from "react";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";

/** The press that brings the keyboard here arrives a moment after that. */
const samePressMs = 100;

/**
 * For the bar above a web page: who works in the page goes on there after a press of the pointer on one of the bar's
 * buttons, and after the panel that this has opened.
 */
export function usePageKeyboard(tab: BrowserTab) {
  const { browser, browserTabId } = tab;
  const arrivedAt = useRef(Number.NEGATIVE_INFINITY);
  const wasInPage = useRef(false);
  useEffect(() => {
    const noteArrival = () => {
      arrivedAt.current = performance.now();
    };
    window.addEventListener("focus", noteArrival);
    return () => window.removeEventListener("focus", noteArrival);
  }, []);

  return {
    onPointerDownCapture() {
      const isNewHere = !document.hasFocus() || performance.now() - arrivedAt.current < samePressMs;
      wasInPage.current = isNewHere && browser.focusedBrowserTabId === browserTabId;
    },
    onClick({ detail, target }: MouseEvent) {
      const isButton = target instanceof Element && target.closest("button") !== null;
      const isBack = detail > 0 && isButton && wasInPage.current;
      wasInPage.current = false;
      if (!isBack) return;
      // The system closes a menu that loses the keyboard. Other panels have it first in any case.
      when(
        () => !tab.menuOpen,
        () => browser.focusPage(browserTabId),
      );
    },
  };
}
