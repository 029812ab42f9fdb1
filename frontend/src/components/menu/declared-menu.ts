import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from "react";
import { menuEntriesFromChildren } from "./menu-elements.tsx";
import { type OverlayMenu, useOverlayMenu } from "./use-overlay-menu.ts";

/** A menu whose entries are declared by elements; they are read only while it is open. */
export interface DeclaredMenu {
  menu: OverlayMenu;
  isOpen: boolean;
  declaration: RefObject<ReactNode>;
}

export function useDeclaredMenu(onOpenChange?: (open: boolean) => void): DeclaredMenu {
  const declaration = useRef<ReactNode>(null);
  const [isOpen, setOpen] = useState(false);
  const menu = useOverlayMenu(
    () => menuEntriesFromChildren(declaration.current),
    (open) => {
      setOpen(open);
      onOpenChange?.(open);
    },
  );
  return { menu, isOpen, declaration };
}

export function useMenuDeclaration({ menu, declaration }: DeclaredMenu, children: ReactNode) {
  useLayoutEffect(() => {
    declaration.current = children;
    menu.update();
  }, [children, declaration, menu]);
}
