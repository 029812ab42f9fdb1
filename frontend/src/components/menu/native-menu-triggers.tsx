/*
 * Turns a single child into the trigger of a menu, given as a list of items. Each trigger checks
 * at render whether the system can show menus: if not, the items become elements of a drawn menu,
 * and if so, a handler works out a point and passes it to chooseNatively. That function shows the
 * menu, reports opening and closing, and hands on the chosen id, so both triggers behave alike
 * towards their callers.
 */
import { Slot } from "radix-ui";
import type { ComponentProps, MouseEvent, ReactElement } from "react";
import { getOverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import type { NativeMenuItem } from "#shared/types/menu.ts";
import { roundedRect } from "../overlay/rounded-rect.ts";
import { isPressedByKey } from "../pressed-by-key.ts";
import {
  BrowserContextMenu,
  BrowserContextMenuContent,
  BrowserContextMenuTrigger,
} from "./browser-context-menu.tsx";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "./browser-dropdown-menu.tsx";
import { nativeItemsToMenuElements } from "./menu-elements.tsx";
import {
  isEditableTarget,
  isNativeMenuAvailable,
  type MenuPoint,
  menuPointOf,
  showNativeMenu,
} from "./native-menu.ts";

// These prefer the system's own menu, and draw one where there is none.

type ChildProps = Omit<ComponentProps<typeof Slot.Root>, "children" | "onSelect">;

interface TriggerProps extends ChildProps {
  items: readonly NativeMenuItem[];
  /** Gets the id of the chosen item. */
  onSelect?(id: string): void;
  /**
   * With the system's menu this gets true before the menu is asked for, and false after the choice
   * has been handed on or the menu has failed.
   */
  onOpenChange?(open: boolean): void;
  /**
   * Exactly one element, because Slot adds no node of its own but merges its props into this
   * child.
   */
  children: ReactElement;
}

interface DropdownMenuTriggerProps extends TriggerProps {
  /**
   * For the system's menu this only picks the corner to open at, below the child's left or right
   * edge.
   */
  align?: "start" | "end";
  /** The least width, where it should not be that of the child. */
  width?: number;
}

/** Makes its one child the button of a menu. */
export function DropdownMenuTrigger({
  items,
  onSelect = () => {},
  align = "start",
  width,
  onOpenChange,
  children,
  ...rest
}: DropdownMenuTriggerProps) {
  // Props from outside, such as the handlers of a tooltip, go onto the child in a Slot of their
  // own, and the trigger's handler is merged on top. Slot runs the child's handler before its own.
  const child = <Slot.Root {...rest}>{children}</Slot.Root>;
  if (!isNativeMenuAvailable()) {
    return (
      <BrowserDropdownMenu align={align} width={width} onOpenChange={onOpenChange}>
        <BrowserDropdownMenuTrigger>{child}</BrowserDropdownMenuTrigger>
        <BrowserDropdownMenuContent>
          {nativeItemsToMenuElements(items, onSelect)}
        </BrowserDropdownMenuContent>
      </BrowserDropdownMenu>
    );
  }

  const openBelow = (event: MouseEvent<HTMLElement>) => {
    // Handlers of the child and from outside have run by now, so either can keep the menu shut
    // with preventDefault.
    if (event.defaultPrevented) return;
    const { x, y, width, height } = roundedRect(event.currentTarget);
    const isByKey = isPressedByKey(event);
    // A child at x 10, y 40, 80 wide and 20 high opens its menu at 10, 60 with "start" and at 90,
    // 60 with "end".
    const point = { x: align === "end" ? x + width : x, y: y + height, isByKey };
    void chooseNatively(items, point, { onSelect, onOpenChange });
  };
  return <Slot.Root onClick={openBelow}>{child}</Slot.Root>;
}

/** Makes its one child the area whose right click opens a menu. */
export function ContextMenuTrigger({
  items,
  onSelect = () => {},
  onOpenChange,
  children,
  ...rest
}: TriggerProps) {
  const child = <Slot.Root {...rest}>{children}</Slot.Root>;
  if (!isNativeMenuAvailable()) {
    return (
      <BrowserContextMenu onOpenChange={onOpenChange}>
        <BrowserContextMenuTrigger>{child}</BrowserContextMenuTrigger>
        <BrowserContextMenuContent>
          {nativeItemsToMenuElements(items, onSelect)}
        </BrowserContextMenuContent>
      </BrowserContextMenu>
    );
  }

  const openAtPointer = (event: MouseEvent) => {
    // Returning before preventDefault leaves the event untouched, so a text field still gets its
    // own menu for cut and paste.
    if (event.defaultPrevented || isEditableTarget(event.target)) return;
    event.preventDefault();
    // Keeps a trigger further out from opening a second menu for the same click.
    event.stopPropagation();
    const point = menuPointOf(event.nativeEvent);
    // The system's menu stops the page at once, so the event has to be over.
    setTimeout(() => void chooseNatively(items, point, { onSelect, onOpenChange }), 0);
  };
  return <Slot.Root onContextMenu={openAtPointer}>{child}</Slot.Root>;
}

export async function chooseNatively(
  items: readonly NativeMenuItem[],
  point: MenuPoint,
  { onSelect, onOpenChange }: Pick<TriggerProps, "onSelect" | "onOpenChange">,
) {
  // There may be no overlay client, in which case the keyboard calls below are skipped.
  const { keyboard } = getOverlayClient() ?? {};
  onOpenChange?.(true);
  keyboard?.awaitChoice();
  try {
    const id = await showNativeMenu(items, point);
    keyboard?.noteChoice(id !== null);
    if (id !== null) onSelect?.(id);
  } catch (error) {
    // A failure counts as no choice, which ends the wait begun above. It is logged and not thrown,
    // as callers drop the promise.
    keyboard?.noteChoice(false);
    console.error("[menu] the system's menu failed:", error);
  } finally {
    onOpenChange?.(false);
  }
}
