import { DropdownMenu } from "radix-ui";
import type { ComponentProps, KeyboardEvent } from "react";
import styled, { css } from "styled-components";
import { usePortalContainer } from "../overlay/inside-panel.ts";
import { KeyLayer } from "../shortcut/key-layer.ts";
import { menuColors, tint } from "../tokens/colors.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { fontSizes, spacing } from "../tokens/sizes.ts";
import { glassDropdownSurface, glassIn } from "../tokens/surfaces.ts";
import { inTurn } from "./event-handlers.ts";

// In-page menus, and the menus that panels show. The surface styles all rows, which carry no style of
// their own: a menu of hundreds of rows opens as fast as one without any style.

const rows = css`
  [data-menu-row] {
    display: flex;
    align-items: center;
    gap: ${spacing.md}px;
    width: 100%;
    padding: ${spacing.field}px ${spacing.md}px;
    color: ${menuColors.text};
    font-size: ${fontSizes.small}px;
    text-align: left;
    cursor: default;
    user-select: none;
    ${smoothCorners("var(--radius-sm)")}
  }

  [data-menu-row][data-highlighted],
  [data-menu-row][data-state="open"] {
    background: ${menuColors.hover};
  }

  [data-menu-row="danger"] {
    color: ${menuColors.textDanger};
  }

  [data-menu-row="danger"][data-highlighted] {
    background: ${tint("--error", 0.15)};
  }

  [data-menu-row][data-disabled] {
    opacity: 0.4;
    pointer-events: none;
  }

  [data-menu-label] {
    padding: ${spacing.field}px ${spacing.md}px;
    color: ${menuColors.textMuted};
    font-size: ${fontSizes.small}px;
    font-weight: 500;
    user-select: none;
  }

  [data-menu-separator] {
    height: 0.5px;
    margin: ${spacing.sm}px;
    background: ${menuColors.separator};
  }
`;

/** A menu stays within the window, and a long name makes it no wider than it can be read. */
const bounds = css`
  max-width: min(360px, var(--radix-dropdown-menu-content-available-width));
  max-height: var(--radix-dropdown-menu-content-available-height);
`;

const surface = css`
  ${glassDropdownSurface}
  ${bounds}
  min-width: 140px;
  padding: ${spacing.sm}px;
  overflow: hidden auto;
  ${smoothCorners("var(--radius-md)")}
  ${rows}
`;

/** For a menu whose content paints its own surface, and scrolls in that: its shadow must not be cut. */
export const BareMenuContent = styled(DropdownMenu.Content)`
  ${bounds}
  z-index: 2001;
  pointer-events: auto;
  transform-origin: var(--radix-dropdown-menu-content-transform-origin);
  animation: ${glassIn} 0.14s ease-out;
  ${rows}
`;

const GlassSurface = styled(DropdownMenu.Content)`
  ${surface}
  z-index: 2001;
`;

export function GlassMenuContent({ children, ...props }: ComponentProps<typeof GlassSurface>) {
  return (
    <GlassSurface {...props}>
      <KeyLayer />
      {children}
    </GlassSurface>
  );
}

/** A submenu lies above its menu. */
export const GlassMenuSubContent = styled(DropdownMenu.SubContent)`
  ${surface}
  z-index: 2002;
`;

export const { Root: GlassMenu, Trigger: GlassMenuTrigger, Sub: GlassMenuSub } = DropdownMenu;

/** Keeps a menu that is opened inside a panel in the panels' layer. */
export function GlassMenuPortal(props: ComponentProps<typeof DropdownMenu.Portal>) {
  return <DropdownMenu.Portal container={usePortalContainer()} {...props} />;
}

type ItemProps = ComponentProps<typeof DropdownMenu.Item> & { danger?: boolean };

export function GlassMenuItem({ danger, onKeyDown, ...props }: ItemProps) {
  return (
    <DropdownMenu.Item
      data-menu-row={danger ? "danger" : ""}
      {...props}
      onKeyDown={inTurn(onKeyDown, refuseHeldEnter)}
    />
  );
}

/** The Enter that has opened the menu, and is still held down, must not choose its first entry too. */
function refuseHeldEnter(event: KeyboardEvent) {
  if (event.repeat && event.key === "Enter") event.preventDefault();
}

export function GlassMenuSubTrigger(props: ComponentProps<typeof DropdownMenu.SubTrigger>) {
  return <DropdownMenu.SubTrigger data-menu-row="" {...props} />;
}

export function GlassMenuLabel(props: ComponentProps<typeof DropdownMenu.Label>) {
  return <DropdownMenu.Label data-menu-label="" {...props} />;
}

export function GlassMenuSeparator() {
  return <DropdownMenu.Separator data-menu-separator="" />;
}
