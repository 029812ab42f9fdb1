import { useEffect } from "react";
import { runtime } from "../../runtime.ts";

/** For a view that says why its page can't come. What was typed for that is for nobody, and the user goes on without it. */
export function useMissingPage(tabId: string, isMissing: boolean) {
  const isAwaited = isMissing && runtime.panes.isActivePaneTab(tabId);
  useEffect(() => {
    if (isAwaited) runtime.shortcut.borrowedKeyboard.noteMissingPage();
  }, [isAwaited]);
}
