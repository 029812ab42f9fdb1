import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from "react";
import type { MenuEntry } from "#shared/types/menu.ts";
import { menuEntriesFromChildren } from "./menu-elements.tsx";
import { type OverlayMenu, useOverlayMenu } from "./use-overlay-menu.ts";

/** A menu whose entries stand in the tree of views; they are read only while it is open. */
export interface DeclaredMenu {
  menu: OverlayMenu;
  isOpen: boolean;
  readEntries: RefObject<() => readonly MenuEntry[]>;
}

export function useDeclaredMenu(onOpenChange?: (open: boolean) => void): DeclaredMenu {
  const readEntries = useRef<() => readonly MenuEntry[]>(() => []);
  const [isOpen, setOpen] = useState(false);
  const menu = useOverlayMenu(
    () => readEntries.current(),
    (open) => {
      setOpen(open);
      onOpenChange?.(open);
    },
  );
  return { menu, isOpen, readEntries };
}

/** By elements, or by a function where there may be thousands of entries. */
export function useMenuDeclaration(
  { menu, readEntries }: DeclaredMenu,
  declared: ReactNode | (() => readonly MenuEntry[]),
) {
  useLayoutEffect(() => {
    readEntries.current =
      typeof declared === "function" ? declared : () => menuEntriesFromChildren(declared);
    menu.update();
  }, [declared, menu, readEntries]);
}
