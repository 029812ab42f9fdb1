/*
 * Draws a toolbar pill that shows the current notification priority and opens a menu with one
 * radio item for each entry of a shared table. The parent owns the priority: it comes in as a
 * prop, a choice goes out through onPriorityChange, and the pill changes only once the parent
 * passes the new value back. Just the open state of the menu is held here. The pill and the
 * checked item are both derived from the same table entry, so they agree.
 */
import { msg, t } from "@lingui/core/macro";
import { BellIcon } from "@phosphor-icons/react/Bell";
import { BellRingingIcon } from "@phosphor-icons/react/BellRinging";
import { BellSlashIcon } from "@phosphor-icons/react/BellSlash";
import { DropdownMenu } from "radix-ui";
import { useContext, useState } from "react";
import styled from "styled-components";
import { translate } from "#shared/locale/i18n.ts";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import type { NotificationPriority } from "#shared/runtime/workspace/preferences/notification-priority.ts";
import { composerMenuSurface } from "../../components/menu/composer-menu-style.ts";
import {
  BareMenuContent,
  GlassMenu,
  GlassMenuPortal,
  GlassMenuTrigger,
} from "../../components/menu/glass-menu.tsx";
import { MenuOption, menuOptionStyle } from "../../components/model-picker/menu-option.tsx";
import { KeyLayer } from "../../components/shortcut/key-layer.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { CompactToolbar } from "./compact-toolbar.ts";
import { SwitcherCaret, ToolbarSwitcherTrigger } from "./toolbar-switcher-trigger.tsx";

const Surface = styled(BareMenuContent)`
  ${composerMenuSurface}
  min-width: 240px;
  outline: none;
`;

/**
 * The label sits in a b element, which browsers draw bold by default; inherit takes that away. The
 * rule for the checked item still wins, although it stands first, because its attribute selector
 * makes it more specific.
 */
const Item = styled(DropdownMenu.Item)`
  ${menuOptionStyle}

  &[aria-checked="true"] b {
    font-weight: 600;
  }

  & b {
    font-weight: inherit;
  }
`;

/**
 * The order of the keys is the order of the menu. With satisfies, a table that lacks a priority
 * does not compile. The texts are mere descriptors and are translated on each render, so they
 * follow the language in use then.
 */
const priorities = {
  low: {
    label: msg`Quiet`,
    description: msg`Silent. Won't interrupt you.`,
    color: "var(--text-muted)",
    Icon: BellSlashIcon,
  },
  default: {
    label: msg`Normal`,
    description: msg`Regular banner and sound.`,
    color: "var(--text-primary)",
    Icon: BellIcon,
  },
  high: {
    label: msg`Loud`,
    description: msg`Pops up with sound. On iPhone, same as Normal.`,
    color: "var(--orange)",
    Icon: BellRingingIcon,
  },
} satisfies Record<NotificationPriority, object>;

interface NotificationPriorityPickerProps {
  priority: NotificationPriority;
  /**
   * Also called when the item that is already checked is chosen again.
   */
  onPriorityChange(priority: NotificationPriority): void;
  /** Nothing has the keyboard once the menu has gone. */
  onKeyboardFree?(): void;
}

/** How loudly the user is told of the answer. */
export function NotificationPriorityPicker(props: NotificationPriorityPickerProps) {
  const [open, setOpen] = useState(false);
  const isCompact = useContext(CompactToolbar);
  // A value the table does not know at run time falls back to the entry for default, which is then
  // drawn as checked too.
  const current = priorities[props.priority] ?? priorities.default;
  const label = translate(current.label);
  const name = t`Notification: ${label}`;
  return (
    <GlassMenu modal={false} open={open} onOpenChange={setOpen}>
      <Tooltip content={name}>
        <GlassMenuTrigger asChild aria-label={name}>
          <ToolbarSwitcherTrigger open={open} color={current.color} compact={isCompact}>
            <current.Icon size={14} />
            {!isCompact && <span>{label}</span>}
            {!isCompact && <SwitcherCaret />}
          </ToolbarSwitcherTrigger>
        </GlassMenuTrigger>
      </Tooltip>
      <GlassMenuPortal>
        <Surface
          side="top"
          align="start"
          sideOffset={6}
          onCloseAutoFocus={(event) => {
            // Radix would otherwise move the focus back to the trigger when the menu closes.
            event.preventDefault();
            // If the user has meanwhile put the focus somewhere else, it stays there and the
            // parent is not told.
            if (isFocusNowhere()) props.onKeyboardFree?.();
          }}
        >
          <KeyLayer />
          {Object.entries(priorities).map(([priority, option]) => (
            <Item
              key={priority}
              role="menuitemradio"
              aria-checked={option === current}
              onSelect={() => props.onPriorityChange(priority as NotificationPriority)}
            >
              <option.Icon color={option.color} weight={option === current ? "bold" : "regular"} />
              <MenuOption
                label={<b>{translate(option.label)}</b>}
                description={translate(option.description)}
                isChecked={option === current}
              />
            </Item>
          ))}
        </Surface>
      </GlassMenuPortal>
    </GlassMenu>
  );
}
