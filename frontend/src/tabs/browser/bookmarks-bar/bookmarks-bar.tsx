/*
 * Shows the bookmarks bar and slides it in and out. The outer component keeps the bar mounted
 * until its way out has ended. The inner one measures the free width, draws as many buttons as fit
 * and puts the rest behind an overflow menu. Clicks, drags and menus all go through one BarRow,
 * whose observable items bring a new order back into the drawing.
 */
import { t } from "@lingui/core/macro";
import { CaretDoubleRightIcon } from "@phosphor-icons/react/CaretDoubleRight";
import { observer } from "mobx-react-lite";
import { type MouseEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import styled from "styled-components";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../../components/menu/browser-dropdown-menu.tsx";
import { menuPointOf } from "../../../components/menu/native-menu.ts";
import { useOverlayClient } from "../../../components/overlay/inside-panel.ts";
import { DraggedCopies } from "../../../components/row-drag/dragged-copies.tsx";
import { slideEasing, slideMs } from "../../../components/tokens/motion.ts";
import { fontSizes } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { BarRow } from "./bar-row.ts";
import { BarButton, BookmarkButton, BookmarkFace } from "./bookmark-button.tsx";
import { barSizes, countFitting, type TextMeter, textMeter } from "./fitting.ts";

const { gap, height, overflow, rowHeight, rowPadding } = barSizes;

/**
 * Animates the height, so the page below moves along with the bar. A newly mounted element has no
 * earlier style to start from, so the starting style supplies a height of 0. Without the moves
 * attribute there is no transition, and with reduced motion the change is immediate.
 */
const Clip = styled.div`
  flex: none;
  height: ${height}px;
  overflow: clip;

  &[data-leaving] {
    height: 0;
  }

  &[data-moves] {
    @starting-style {
      height: 0;
    }
  }

  @media (prefers-reduced-motion: no-preference) {
    &[data-moves],
    &[data-moves] > * {
      transition: ${["height", "translate", "opacity"].map((name) => `${name} ${slideMs}ms ${slideEasing}`).join(", ")};
    }
  }
`;

/**
 * Slides up by its own height while the clip around it shrinks. Both use the same duration and
 * easing, which keeps the two movements together.
 */
const Bar = styled.div`
  display: flex;
  align-items: center;
  gap: ${gap}px;
  height: ${rowHeight}px;
  padding: 0 ${rowPadding}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  user-select: none;

  [data-leaving] > & {
    translate: 0 -100%;
    opacity: 0;
  }

  [data-moves] > & {
    @starting-style {
      translate: 0 -100%;
      opacity: 0;
    }
  }
`;

const Row = styled.div`
  display: flex;
  flex: 1;
  gap: ${gap}px;
  min-width: 0;
  overflow: clip;

  &[data-sorting] > [data-sort-id] {
    @media (prefers-reduced-motion: no-preference) {
      transition: transform ${slideMs}ms ease;
    }
  }

  [data-lifted] {
    opacity: 0;
  }
`;

/**
 * A fixed width without padding, so the room it needs does not depend on its content.
 */
const OverflowButton = styled(BarButton)`
  width: ${overflow}px;
  padding: 0;
`;

interface BookmarksBarProps {
  incognito: boolean;
  /** The page gets the keyboard, and may still be on its way. */
  onOpen(): void;
}

/** The user's bookmarks below the toolbar, as far as they are to show. */
export const BookmarksBar = observer(function BookmarksBar(props: BookmarksBarProps) {
  const { incognito, onOpen } = props;
  const { showBar } = runtime.bookmarks;
  // Starts with the current value, so a bar that is already on when the component mounts appears
  // without sliding.
  const [wasShown, setWasShown] = useState(showBar);
  const [moves, setMoves] = useState(false);
  const [isLeaving, setLeaving] = useState(false);
  // State is set during the render on purpose: React renders again before it touches the DOM. An
  // effect would be too late for hiding, as the bar would be gone for a moment before its slide.
  // Updating wasShown is what ends the repetition.
  if (wasShown !== showBar) {
    setWasShown(showBar);
    setMoves(true);
    setLeaving(!showBar);
  }
  // Unmounts the bar when the slide has had its time. If it is shown again before that, isLeaving
  // turns false and the cleanup stops the timer.
  useEffect(() => {
    if (!isLeaving) return;
    const timer = setTimeout(() => setLeaving(false), slideMs);
    return () => clearTimeout(timer);
  }, [isLeaving]);

  if (!showBar && !isLeaving) return null;
  return (
    <Clip
      data-moves={moves || undefined}
      data-leaving={isLeaving || undefined}
      data-incognito={incognito || undefined}
      inert={isLeaving}
    >
      <Bookmarks onOpen={onOpen} />
    </Clip>
  );
});

const Bookmarks = observer(function Bookmarks({ onOpen }: Pick<BookmarksBarProps, "onOpen">) {
  const client = useOverlayClient();
  // A new onOpen or client makes a new row, which ends a running drag and an open menu. The parent
  // should therefore pass the same onOpen from render to render.
  const row = useMemo(() => new BarRow(client, onOpen), [client, onOpen]);
  // The function that start returns is the effect's cleanup, so it runs on unmount and before
  // another row takes over.
  useEffect(() => row.start(), [row]);
  const { bar, room } = useRoom();
  const { items } = row;
  // Nothing is drawn until the width is known, and the overflow button waits for it too. Otherwise
  // all bookmarks would first appear as overflow.
  const count = room ? countFitting(items, room.width, room.measureTitle) : 0;
  // Keeps the order of the bar: with 10 items and room for 7, the menu holds the last 3.
  const beyond = items.slice(count);

  const openMenu = (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    // One handler serves the whole bar, so the bookmark is found from the clicked element upwards.
    // Empty space and the overflow button have no sort id; the item is then null, which brings up
    // the menu of the bar itself.
    const entry = (event.target as Element).closest<HTMLElement>("[data-sort-id]");
    const item = items.find(({ id }) => id === entry?.dataset.sortId);
    row.openMenu(item ?? null, menuPointOf(event.nativeEvent));
  };
  return (
    <Bar
      ref={bar}
      role="toolbar"
      aria-label={t`Bookmarks bar`}
      data-arrow-list=""
      onContextMenu={openMenu}
    >
      <Row data-sort-list="bookmarks">
        {items.slice(0, count).map((item) => (
          <BookmarkButton key={item.id} item={item} row={row} />
        ))}
      </Row>
      {room && beyond.length > 0 && (
        <BrowserDropdownMenu align="end" width={260}>
          <BrowserDropdownMenuTrigger>
            <OverflowButton
              data-overflow="true"
              aria-label={t`More bookmarks`}
              title={t`${{ count: beyond.length }} more`}
            >
              <CaretDoubleRightIcon size={12} weight="bold" />
            </OverflowButton>
          </BrowserDropdownMenuTrigger>
          <BrowserDropdownMenuContent>{() => row.entries(beyond)}</BrowserDropdownMenuContent>
        </BrowserDropdownMenu>
      )}
      <DraggedCopies
        drag={row.drag}
        draw={(item, width) => (
          <BarButton style={{ width }}>
            <BookmarkFace item={item} />
          </BarButton>
        )}
      />
    </Bar>
  );
});

/** How wide the bar is inside, and how wide titles are in it. */
function useRoom() {
  const bar = useRef<HTMLDivElement>(null);
  // Null until the first measurement. The width and the meter are set together, so a count does
  // not mix an old one with a new one.
  const [room, setRoom] = useState<{ width: number; measureTitle: TextMeter } | null>(null);
  // Needs the element in the DOM. Observing also reports the first size, so no separate
  // measurement is needed on mount.
  useLayoutEffect(() => {
    const { current: element } = bar;
    if (!element) return;
    const sizes = new ResizeObserver(([entry]) => {
      // The content box leaves out the padding, so this is the width that the buttons can really
      // use. The update is flushed at once: observers run before the paint, so the new count is
      // drawn in the same frame as the new width.
      const width = entry?.contentRect.width;
      // In a pane that is out of sight it has none.
      if (width) flushSync(() => setRoom({ width, measureTitle: textMeter(element) }));
    });
    sizes.observe(element);
    return () => sizes.disconnect();
  }, []);
  return { bar, room };
}
