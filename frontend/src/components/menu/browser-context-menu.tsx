import { Slot } from "radix-ui";
import { type ComponentProps, createContext, type ReactNode, useContext } from "react";
import { type DeclaredMenu, useDeclaredMenu, useMenuDeclaration } from "./declared-menu.ts";
import { inTurn } from "./event-handlers.ts";
import { menuPointOf } from "./native-menu.ts";

interface BrowserContextMenuProps {
  children: ReactNode;
  width?: number;
  onOpenChange?(open: boolean): void;
}

interface ContextMenuContext extends DeclaredMenu {
  width: number;
}

const Context = createContext<ContextMenuContext | null>(null);

/** A menu where the pointer is, drawn above everything. */
export function BrowserContextMenu({
  children,
  width = 220,
  onOpenChange,
}: BrowserContextMenuProps) {
  const declared = useDeclaredMenu(onOpenChange);
  return <Context value={{ ...declared, width }}>{children}</Context>;
}

/** Makes its one child the area whose right click opens the menu. */
export function BrowserContextMenuTrigger({
  onContextMenu,
  ...rest
}: ComponentProps<typeof Slot.Root>) {
  const context = useContext(Context);
  if (!context) throw new Error("BrowserContextMenuTrigger requires BrowserContextMenu");
  const { menu, width } = context;

  return (
    <Slot.Root
      {...rest}
      onContextMenu={inTurn(onContextMenu, (event) => {
        event.preventDefault();
        event.stopPropagation();
        const point = menuPointOf(event.nativeEvent);
        menu.open({ trigger: "contextmenu", point, minWidth: width });
      })}
    />
  );
}

/** Holds the elements that declare the entries; draws nothing. */
export function BrowserContextMenuContent({ children }: { children: ReactNode }) {
  const context = useContext(Context);
  if (!context) throw new Error("BrowserContextMenuContent requires BrowserContextMenu");
  useMenuDeclaration(context, children);
  return null;
}
