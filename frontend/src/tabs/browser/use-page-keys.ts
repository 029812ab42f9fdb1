/*
 * Gives a browser tab its zoom, address bar and developer tools shortcuts, and turns the
 * select-all, copy, paste and cut keys into edits of the page. The shortcuts go through
 * useShortcuts, and their handlers report by a boolean whether this tab took the key. The edit
 * keys go through a listener on the document, which passes them to the page only while no field,
 * button or selected text around it has a claim to them.
 */
import { t } from "@lingui/core/macro";
import { type RefObject, useEffect } from "react";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import { commandKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import type { EditAction } from "#shared/types/browser-engine.ts";
import { useShortcuts } from "../../components/shortcut/use-shortcut.ts";
import { runtime } from "../../runtime.ts";
import { enterAddressField } from "./enter-address-field.ts";

const editActions: Record<string, EditAction> = { a: "selectAll", c: "copy", v: "paste", x: "cut" };

const ownEditKeys = "button, input, textarea, select, [contenteditable=true]";

/** The keys of a page that act wherever in the window the keyboard is, while the page is the one in use. */
export function usePageKeys(tab: BrowserTab, view: RefObject<HTMLElement | null>) {
  // Returns false, with nothing done, while another tab is the active one, and true once the
  // action has run.
  const ifInUse = (act: () => void) => () => {
    if (!runtime.panes.isActivePaneTab(tab.id)) return false;
    act();
    return true;
  };
  const enterAddress = () => enterAddressField(tab)?.select();
  const zoomIn = ifInUse(() => tab.zoomIn());
  useShortcuts(
    {
      "mod+l": { handler: ifInUse(enterAddress), name: t`Focus address bar` },
      "mod+shift+i": {
        handler: ifInUse(() => tab.openDevToolsFromMenu()),
        name: t`Open browser developer tools`,
      },
      "mod+=": { handler: zoomIn, name: t`Zoom in browser` },
      // Where the plus needs Shift.
      "mod+shift+=": zoomIn,
      "mod+-": { handler: ifInUse(() => tab.zoomOut()), name: t`Zoom out browser` },
      "mod+0": { handler: ifInUse(() => tab.zoomReset()), name: t`Reset zoom browser` },
    },
    { global: true, priority: 10 },
    [tab],
  );

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const action = editActionOf(event);
      if (!action || !isForPage(tab, view.current)) return;
      event.preventDefault();
      event.stopPropagation();
      runtime.browser.editPage(tab.browserTabId, action);
    };
    // The capture phase comes before the handlers of the elements below, and stopPropagation then
    // keeps the key from them. Removal has to name capture as well, or the listener would stay.
    document.addEventListener("keydown", onKeyDown, { capture: true });
    return () => document.removeEventListener("keydown", onKeyDown, { capture: true });
  }, [tab, view]);
}

function editActionOf(event: KeyboardEvent): EditAction | undefined {
  const { altKey, ctrlKey, metaKey, shiftKey } = event;
  // Exactly one of Ctrl and Meta must be down, since neither or both makes the two equal. Ctrl+C
  // goes on to the table, while Ctrl+Shift+C and Ctrl+Meta+C end here.
  if (altKey || shiftKey || ctrlKey === metaKey) return undefined;
  return editActions[commandKey(event).toLowerCase()];
}

/** Text that is selected beside the page, or a field there, is what the user means. */
function isForPage(tab: BrowserTab, view: HTMLElement | null): boolean {
  const { activeElement } = document;
  const isHere = isFocusNowhere() || view?.contains(activeElement);
  const isWanted = tab.showsPage && runtime.panes.isActivePaneTab(tab.id);
  if (!isHere || !isWanted || activeElement?.closest(ownEditKeys)) return false;
  // A missing selection gives undefined, which counts as nothing selected.
  return document.getSelection()?.isCollapsed !== false;
}
