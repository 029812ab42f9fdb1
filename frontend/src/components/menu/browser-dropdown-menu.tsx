import { Slot } from "radix-ui";
import {
  type ComponentProps,
  createContext,
  type ReactNode,
  type RefObject,
  useContext,
} from "react";
import type { MenuEntry } from "#shared/types/menu.ts";
import type { PanelAlign } from "#shared/types/overlay.ts";
import { roundedRect } from "../overlay/rounded-rect.ts";
import { isPressedByKey } from "../pressed-by-key.ts";
import { type DeclaredMenu, useDeclaredMenu, useMenuDeclaration } from "./declared-menu.ts";
import { inTurn } from "./event-handlers.ts";

type HandedOnProps = Pick<
  ComponentProps<"button">,
  "onContextMenu" | "onPointerEnter" | "onPointerLeave" | "onFocus" | "onBlur"
>;

interface BrowserDropdownMenuProps extends HandedOnProps {
  children: ReactNode;
  /** What the menu hangs from, when it is not the trigger. */
  anchorRef?: RefObject<HTMLElement | null>;
  align?: PanelAlign;
  /** The least width; without it the menu is at least as wide as its anchor. */
  width?: number;
  edgeToEdge?: boolean;
  focusOnOpen?: boolean;
  onOpenChange?(open: boolean): void;
  appearance?: "default" | "picker";
}

interface DropdownContext extends DeclaredMenu {
  openBelow(trigger: HTMLElement, isByKey: boolean): void;
  handedOn: HandedOnProps;
}

const smallestWidth = 220;

const Context = createContext<DropdownContext | null>(null);

/** A menu below a button, drawn above everything. */
export function BrowserDropdownMenu({
  children,
  anchorRef,
  align = "start",
  width,
  edgeToEdge = false,
  focusOnOpen = true,
  onOpenChange,
  appearance = "default",
  ...handedOn
}: BrowserDropdownMenuProps) {
  const declared = useDeclaredMenu(onOpenChange);

  const openBelow = (trigger: HTMLElement, isByKey: boolean) => {
    const anchor = anchorRef?.current ?? trigger;
    const minWidth = width ?? Math.max(smallestWidth, roundedRect(anchor).width);
    declared.menu.open({
      trigger: "click",
      anchor,
      align,
      minWidth,
      edgeToEdge,
      focusOnOpen,
      isByKey,
      appearance,
    });
  };

  return <Context value={{ ...declared, openBelow, handedOn }}>{children}</Context>;
}

/** Makes its one child the button of the menu. */
export function BrowserDropdownMenuTrigger({
  onClick,
  onPointerDown,
  onContextMenu,
  onPointerEnter,
  onPointerLeave,
  onFocus,
  onBlur,
  ...rest
}: ComponentProps<"button">) {
  const context = useContext(Context);
  if (!context) throw new Error("BrowserDropdownMenuTrigger requires BrowserDropdownMenu");
  const { menu, isOpen, openBelow, handedOn } = context;

  return (
    <Slot.Root
      aria-haspopup="menu"
      aria-expanded={isOpen}
      {...(rest as ComponentProps<typeof Slot.Root>)}
      onPointerDown={inTurn(onPointerDown, () => menu.dismissals.notePress())}
      onClick={inTurn(onClick, (event) => {
        event.stopPropagation();
        const isByKey = isPressedByKey(event);
        if (!menu.dismissals.ignores(event)) openBelow(event.currentTarget, isByKey);
      })}
      onContextMenu={inTurn(onContextMenu, handedOn.onContextMenu)}
      onPointerEnter={inTurn(onPointerEnter, handedOn.onPointerEnter)}
      onPointerLeave={inTurn(onPointerLeave, handedOn.onPointerLeave)}
      onFocus={inTurn(onFocus, handedOn.onFocus)}
      onBlur={inTurn(onBlur, handedOn.onBlur)}
    />
  );
}

/** Holds what declares the entries; draws nothing. */
export function BrowserDropdownMenuContent({
  children,
}: {
  children: ReactNode | (() => readonly MenuEntry[]);
}) {
  const context = useContext(Context);
  if (!context) throw new Error("BrowserDropdownMenuContent requires BrowserDropdownMenu");
  useMenuDeclaration(context, children);
  return null;
}
