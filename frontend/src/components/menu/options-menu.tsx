/*
 * Draws an icon button and hangs a menu from it, lined up with the button's end. The children are
 * the menu's entries, and props not used here go to the button.
 */
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import type { ComponentProps, ReactNode } from "react";
import { IconButton } from "../button/icon-button.tsx";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "./browser-dropdown-menu.tsx";

interface OptionsMenuProps extends Pick<ComponentProps<typeof IconButton>, "$variant" | "ref"> {
  label: string;
  width?: number;
  children: ReactNode;
}

/** A button with three dots, and the menu of what can be done with the thing beside it. */
export function OptionsMenu({ label, width, children, ...button }: OptionsMenuProps) {
  // The button shows no text, so the label is what names it to a screen reader.
  return (
    <BrowserDropdownMenu align="end" width={width}>
      <BrowserDropdownMenuTrigger>
        <IconButton {...button} aria-label={label}>
          <DotsThreeIcon size={18} weight="bold" />
        </IconButton>
      </BrowserDropdownMenuTrigger>
      <BrowserDropdownMenuContent>{children}</BrowserDropdownMenuContent>
    </BrowserDropdownMenu>
  );
}
