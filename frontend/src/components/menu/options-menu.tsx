import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import type { ReactNode } from "react";
import { IconButton } from "../button/icon-button.tsx";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "./browser-dropdown-menu.tsx";

/** A button with three dots, and the menu of what can be done with the thing beside it. */
export function OptionsMenu({ label, children }: { label: string; children: ReactNode }) {
  return (
    <BrowserDropdownMenu align="end">
      <BrowserDropdownMenuTrigger>
        <IconButton aria-label={label}>
          <DotsThreeIcon size={18} weight="bold" />
        </IconButton>
      </BrowserDropdownMenuTrigger>
      <BrowserDropdownMenuContent>{children}</BrowserDropdownMenuContent>
    </BrowserDropdownMenu>
  );
}
