import { t } from "@lingui/core/macro";
import { type RefObject, useEffect } from "react";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import type { FindBarStore } from "#shared/runtime/workspace/find/find-bar-store.ts";
import type { PanelRect } from "#shared/types/overlay.ts";
import { useShortcuts } from "../shortcut/use-shortcut.ts";
import { typeAhead } from "./type-ahead.ts";

interface SearchedTab {
  readonly find: FindBarStore;
  measureFindAnchor?: () => PanelRect | undefined;
  openFind(anchor: PanelRect): void;
  closeFind(): void;
  repositionFind(anchor: PanelRect): void;
}

interface FindBarOptions {
  /** The element in whose upper corner the bar lies. */
  boxRef: RefObject<Element | null>;
  /** What the list of shortcuts calls the key that opens the bar. */
  name: string;
  /** The key that opens it. */
  openKey?: string;
  takesKeys(): boolean;
  isShown: boolean;
}

/** The keys of a tab's find bar, and its place while the tab is in view. */
export function useFindBar(tab: SearchedTab, options: FindBarOptions) {
  const { boxRef, name, openKey = "mod+f", takesKeys, isShown } = options;
  const open = () => {
    if (!takesKeys()) return false;
    // Whoever closes the bar goes on in the text, also after a tab was opened by the keyboard alone.
    const text = "[role=textbox], [role=document]";
    if (isFocusNowhere()) boxRef.current?.querySelector<HTMLElement>(text)?.focus();
    if (boxRef.current) tab.openFind(rectOf(boxRef.current));
    typeAhead(tab);
    return true;
  };
  const step = (direction: "next" | "prev") => () => {
    if (!tab.find.query) return false;
    tab.find[direction]();
    return true;
  };
  useShortcuts(
    {
      [openKey]: { handler: open, name },
      "mod+g": { handler: step("next"), name: t`Find next` },
      "mod+shift+g": { handler: step("prev"), name: t`Find previous` },
    },
    { global: true, priority: 10 },
    [tab],
  );

  const showsBar = tab.find.open && isShown;
  useEffect(() => {
    const box = boxRef.current;
    if (!showsBar || !box) return tab.closeFind();
    const sizes = new ResizeObserver(() => tab.repositionFind(rectOf(box)));
    sizes.observe(box);
    sizes.observe(document.documentElement);
    return () => sizes.disconnect();
  }, [tab, showsBar, boxRef]);
  useEffect(() => {
    tab.measureFindAnchor = () => (boxRef.current ? rectOf(boxRef.current) : undefined);
    return () => tab.closeFind();
  }, [tab, boxRef]);
}

function rectOf(element: Element): PanelRect {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x, y, width, height };
}
