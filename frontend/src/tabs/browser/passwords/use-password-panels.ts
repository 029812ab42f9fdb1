import { type RefObject, useEffect } from "react";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { followProposals } from "./follow-proposals.ts";
import { followSavePrompts } from "./password-save-prompt.ts";

/** Shows above a page what the vault has for it, and the offer to keep a login. No view is drawn for it here. */
export function usePasswordPanels(tab: BrowserTab, area: RefObject<HTMLElement | null>) {
  useEffect(() => {
    if (!area.current) return;
    const disposers = [followSavePrompts(tab, area.current), followProposals(tab, area.current)];
    return () => {
      for (const dispose of disposers) dispose();
    };
  }, [tab, area]);
}
