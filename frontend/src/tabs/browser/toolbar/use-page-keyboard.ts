import { when } from "mobx";
import { type MouseEvent, type PointerEvent, useEffect, useRef } from "react";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { isInField } from "#shared/runtime/ground/page/writing-place.ts";

/** The press that brings the keyboard here arrives after that, on a busy machine much later. So its own time counts. */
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
    const noteArrival = ({ timeStamp }: Event) => {
      arrivedAt.current = timeStamp;
    };
    window.addEventListener("focus", noteArrival);
    return () => window.removeEventListener("focus", noteArrival);
  }, []);

  return {
    onPointerDownCapture({ timeStamp }: PointerEvent) {
      const isNewHere = !document.hasFocus() || timeStamp - arrivedAt.current < samePressMs;
      wasInPage.current = isNewHere && browser.focusedBrowserTabId === browserTabId;
    },
    onClick({ detail, target }: MouseEvent) {
      const isButton = target instanceof Element && target.closest("button") !== null;
      const isBack = detail > 0 && isButton && wasInPage.current;
      wasInPage.current = false;
      if (!isBack) return;
      const { activeElement } = document;
      const goBack = () => {
        const next = document.activeElement;
        // What was chosen may have led into a field here.
        if (next === activeElement || !isInField(next)) browser.focusPage(browserTabId);
      };
      // The system closes a menu that loses the keyboard. Other panels have it first in any case.
      when(
        () => !tab.menuOpen,
        () => queueMicrotask(goBack),
      );
    },
  };
}
