import { useEffect, useRef } from "react";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import type { TabsStore } from "#shared/runtime/workspace/tabs/tabs-store.ts";
import { goOnWriting } from "../../components/field/use-stray-letters.ts";
import { runtime } from "../../runtime.ts";
import { focusMessageBox } from "./toggle-work-area.ts";

/** By then the tab that shows next has taken the keyboard, if it wants it (`useTabKeyboard`). */
const nextTabMs = 60;

/**
 * A tab that closes takes the keyboard with it. If no other tab wants that, who has written there goes on in the one that
 * shows now, and after the last one in the message box. The work area stays the active one until something is typed there.
 */
export function useKeyboardAfterClose({ tabCount }: TabsStore) {
  const countBefore = useRef(tabCount);
  useEffect(() => {
    // The keyboard stays with whoever drags a tab away, for Escape.
    const hasClosed = tabCount < countBefore.current && !runtime.panes.tearOffActive;
    countBefore.current = tabCount;
    if (!hasClosed) return;
    const takeOver = () => {
      // On a busy machine a web page or its address field may still be about to.
      const isForPage = runtime.panes.work.activeTab?.type === "browser";
      if (document.hasFocus() && isFocusNowhere() && !isForPage && !goOnWriting())
        focusMessageBox();
    };
    const timer = setTimeout(takeOver, tabCount === 0 ? 0 : nextTabMs);
    return () => clearTimeout(timer);
  }, [tabCount]);
}
