/*
 * Draws one bookmark or folder of the bar as a button. Both kinds share the same face and the same
 * press handler for dragging, and differ in what a click does: a bookmark opens through the row,
 * while a folder opens a menu with its contents. The face is a component of its own, so that it
 * can also be drawn outside of a button's usual place in the bar.
 */
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { FolderIcon } from "@phosphor-icons/react/Folder";
import { type ComponentProps, type ReactNode, useRef } from "react";
import styled from "styled-components";
import type { BookmarkDisplayItem } from "#shared/runtime/browser/bookmarks/bookmark-display.ts";
import { Favicon } from "../../../components/icon/favicon.tsx";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../../components/menu/browser-dropdown-menu.tsx";
import { smoothCorners } from "../../../components/tokens/corners.ts";
import { oneLine } from "../../../components/tokens/one-line.ts";
import { fontSizes } from "../../../components/tokens/sizes.ts";
import { useFocusNeighbor } from "../../../components/use-focus-neighbor.ts";
import type { BarRow } from "./bar-row.ts";
import { barSizes } from "./fitting.ts";

/**
 * These come from the module that works out how many buttons fit. Sizes written directly into the
 * styles here would not be known to that calculation.
 */
const { caret, icon, innerGap, maxTitle, padding } = barSizes;

/**
 * The expanded state looks like hovering, so a folder stays marked while its menu is open and the
 * pointer is elsewhere.
 */
export const BarButton = styled.button.attrs({ type: "button" })`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  gap: ${innerGap}px;
  height: 24px;
  padding: 0 ${padding}px;
  border: 0;
  background: transparent;
  color: inherit;
  font-size: ${fontSizes.small}px;
  ${smoothCorners("8px")}

  &:hover,
  &[aria-expanded="true"] {
    background: var(--bg-hover);
    color: var(--text-primary);
  }
`;

/**
 * Long titles stop at this width, so one bookmark cannot take up the whole bar.
 */
const Title = styled.span`
  max-width: ${maxTitle}px;
  ${oneLine}
`;

const middleButton = 1;

interface BookmarkButtonProps {
  item: BookmarkDisplayItem;
  /**
   * The same row for all buttons of a bar, as it holds their common drag and menu.
   */
  row: BarRow;
}

export function BookmarkButton({ item, row }: BookmarkButtonProps) {
  const button = useRef<HTMLButtonElement>(null);
  useFocusNeighbor(button);
  // What both kinds of button have in common. The sort id is more than a label: the bar's context
  // menu reads it from the DOM to find the bookmark that was clicked.
  const face: ComponentProps<typeof BarButton> & Record<`data-${string}`, string> = {
    ref: button,
    "data-bookmark-item": "true",
    "data-sort-id": item.id,
    title: item.url ?? item.title,
    children: <BookmarkFace item={item} />,
    // Dragging starts from the pointer press, so it works for folders too, although they have no
    // click handler here.
    onPointerDown: (event) => row.press(item, event),
  };
  // A folder leaves the click to the menu's trigger. A bookmark opens in place, or in a new tab
  // with Cmd or Ctrl held. The middle button needs its own handler, because browsers report it as
  // auxclick and not as click.
  return item.isFolder ? (
    <FolderMenu folder={item} row={row}>
      <BarButton {...face} />
    </FolderMenu>
  ) : (
    <BarButton
      {...face}
      onClick={(event) => row.open(item, { newTab: event.metaKey || event.ctrlKey })}
      // Else the system scrolls or pastes.
      onMouseDown={(event) => event.button === middleButton && event.preventDefault()}
      onAuxClick={(event) => event.button === middleButton && row.open(item, { newTab: true })}
    />
  );
}

/** The icon and the title, as they also follow the pointer. */
export function BookmarkFace({ item }: { item: BookmarkDisplayItem }) {
  // Takes nothing but the item, without the row or handlers, so a dragged copy looks the same but
  // does nothing.
  const { faviconUrl, isFolder, title, url } = item;
  return (
    <>
      {isFolder ? (
        <FolderIcon size={icon} weight="fill" />
      ) : (
        <Favicon url={url ?? ""} faviconUrl={faviconUrl} size={icon} fallbackSize={icon} />
      )}
      <Title>{title}</Title>
      {isFolder && <CaretDownIcon size={caret} weight="bold" />}
    </>
  );
}

/**
 * The entries are passed as a function, so the folder's tree is not built when the bar renders,
 * but when the menu's content asks for it.
 */
function FolderMenu(props: { folder: BookmarkDisplayItem; row: BarRow; children: ReactNode }) {
  const { children, folder, row } = props;
  return (
    <BrowserDropdownMenu width={240}>
      <BrowserDropdownMenuTrigger>{children}</BrowserDropdownMenuTrigger>
      <BrowserDropdownMenuContent>{() => row.entriesOf(folder)}</BrowserDropdownMenuContent>
    </BrowserDropdownMenu>
  );
}
