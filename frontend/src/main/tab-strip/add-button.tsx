/*
 * Offers the "+" button at the end of the tabs, with a menu of what can be opened. The caller gets
 * the entries from offeredAdditions and passes them to AddButton. Choosing one asks the session
 * for authentication first, and its open function runs only if that returns a truthy value.
 */
import { t } from "@lingui/core/macro";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import styled from "styled-components";
import { openBlankPage } from "#shared/runtime/browser/pages/open-blank-page.ts";
import { formatShortcutDisplay } from "#shared/runtime/ground/shortcuts/shortcut-display.ts";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../components/menu/browser-dropdown-menu.tsx";
import { BrowserMenuItem } from "../../components/menu/menu-elements.tsx";
import { OverlayTooltip } from "../../components/tooltip/overlay-tooltip.tsx";
import { runtime } from "../../runtime.ts";
import { chipHeight, slotGap } from "./strip-metrics.ts";

/** It follows the last tab, but is none of them: the bar around their list owns it. */
export const addButtonId = "add-to-work-area";

/**
 * One chip and the gap beside it. It is exported, and AddSlot takes its width from it, so both
 * change together.
 */
export const addButtonRoom = chipHeight + slotGap;

export const AddSlot = styled.div`
  position: relative;
  display: flex;
  flex: none;
  width: ${addButtonRoom}px;
`;

/**
 * One entry of the menu. The type serves as its React key and must therefore be unique in the
 * list.
 */
interface Addition {
  type: "browser" | "terminal";
  label: string;
  /**
   * Written as "mod+t" and formatted for display in the menu. Nothing here listens for the keys.
   */
  shortcut: string;
  open(): void;
}

/** What the "+" button has to offer on this platform. */
export function offeredAdditions(): Addition[] {
  const additions: Addition[] = [
    {
      type: "browser",
      label: t`New browser tab`,
      shortcut: "mod+t",
      // "void" drops the result, as open promises to return nothing.
      open: () => void openBlankPage(runtime),
    },
    {
      type: "terminal",
      label: t`New terminal`,
      shortcut: "mod+j",
      open: () => void runtime.terminal.openTerminal(),
    },
  ];
  // Asked anew at each call, so the list is as current as the call. It can be empty when neither
  // type may be opened.
  return additions.filter(({ type }) => runtime.canOpenTab(type));
}

export function AddButton({ additions }: { additions: Addition[] }) {
  // Used for the tooltip and as the button's accessible name, since the button shows just an icon.
  const label = t`Add to work area`;
  return (
    <AddSlot>
      <BrowserDropdownMenu>
        <OverlayTooltip text={label} side="bottom">
          <BrowserDropdownMenuTrigger>
            <ChromeIconButton id={addButtonId} $size={chipHeight} aria-label={label}>
              <PlusIcon />
            </ChromeIconButton>
          </BrowserDropdownMenuTrigger>
        </OverlayTooltip>
        <BrowserDropdownMenuContent>
          {additions.map(({ type, label, shortcut, open }) => (
            <BrowserMenuItem
              key={type}
              shortcut={formatShortcutDisplay(shortcut)}
              onSelect={() => runtime.session.requireAuth() && open()}
            >
              {label}
            </BrowserMenuItem>
          ))}
        </BrowserDropdownMenuContent>
      </BrowserDropdownMenu>
    </AddSlot>
  );
}
