/*
 * Draws a drive as a virtual list: the sizer is as high as all rows together, and the rows that
 * `rowsToDraw` picks are placed in it by offset. On each render the view puts its own functions on
 * the `DriveList` (`keepInPlace`, `scrollTo`, `focus`, `openMenu`), which lets the list act on an
 * element that it does not hold. Keys, clicks and menu requests go the other way, from the
 * scroller to the list and its selection. Offsets, scrolling and sticky rows all count in the same
 * `rowHeight`, so a change to one of them has to keep to that unit.
 */
import { t } from "@lingui/core/macro";
import { autorun } from "mobx";
import { observer } from "mobx-react-lite";
import {
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import styled from "styled-components";
import { LOAD_MORE_KEY_PREFIX } from "#shared/runtime/files/drive/node-keys.ts";
import { passFocusOn } from "#shared/runtime/ground/page/focus.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import { SidebarScroller } from "../components/list/sidebar-scroller.ts";
import { useRowsInView } from "../components/list/use-rows-in-view.ts";
import { PointMenu } from "../components/menu/point-menu.ts";
import { useOverlayClient } from "../components/overlay/inside-panel.ts";
import { useFirstEscape } from "../components/shortcut/use-first-escape.ts";
import {
  sidebarListBottomPadding,
  sidebarRowHeight,
} from "../components/tokens/sidebar-metrics.ts";
import { TreeStickyRow, TreeVirtualSizer } from "../components/tree/tree-panel.tsx";
import { dropHighlight } from "../components/tree/tree-row-container.tsx";
import { runtime } from "../runtime.ts";
import { dropProps } from "./dragging/drag-props.ts";
import type { DriveList } from "./drive-list.ts";
import { DriveRow } from "./drive-row.tsx";
import { driveKeyNames } from "./key-names.ts";
import { LoadMoreRow } from "./load-more-row.tsx";
import { RowWarning } from "./row-warning.tsx";
import { rowsToDraw } from "./rows-to-draw.ts";
import { useSteadyScroll } from "./use-steady-scroll.ts";

/** On each side of those in view. */
const spareRows = 5;

/** Open folders stay at the top while their files pass below. More of them would leave no room for these. */
const stickyLevels = 7;

/**
 * Scroll anchoring by the browser is off because code here sets the offset itself. The focus stays
 * on the scroller, so its ring is drawn around the row that carries `data-cursor`.
 */
const Scroller = styled(SidebarScroller)`
  padding: 0 0 ${sidebarListBottomPadding}px;
  outline: none;
  overflow-anchor: none;

  && > * {
    width: 100cqw;
  }

  &[data-over] {
    background: ${dropHighlight};
  }

  &:focus-visible [data-cursor] {
    box-shadow: inset 0 0 0 1px var(--accent);
  }
`;

/** As high as the row and all below it, so that the row can stay in sight for so long. */
const Place = styled.div`
  position: absolute;
  width: 100%;
  pointer-events: none;
`;

interface DriveTreeViewProps {
  list: DriveList;
  label?: string;
}

/** The rows of a drive. Only those in view are drawn. */
export const DriveTreeView = observer(function DriveTreeView(props: DriveTreeViewProps) {
  const { list, label = t`Drive` } = props;
  const { rows } = list.drive;
  const client = useOverlayClient();
  const scroller = useRef<HTMLDivElement>(null);
  // The first render has no element to measure yet, so it takes the height from the view that was
  // left, if there is one.
  const [rowHeight, setRowHeight] = useState(
    () => list.selection.leftView?.rowHeight ?? sidebarRowHeight(),
  );
  list.keepInPlace = useSteadyScroll(scroller, list.selection, rows, rowHeight);
  const { start, end } = useRowsInView(scroller, rowHeight, spareRows, 4);

  // Measures again with the element there, before the browser paints, so that no frame shows rows
  // at the first guess.
  useLayoutEffect(() => setRowHeight(sidebarRowHeight(scroller.current)), []);

  list.scrollTo = (index) => {
    const element = scroller.current;
    // Read when called, not taken from the render, as the rows may have changed in between.
    const row = list.drive.rows[index];
    if (!element || !row) return;
    // Scrolls no further than needed. `above` is the largest offset at which the sticky folders do
    // not cover the row, `below` the smallest at which its lower edge is in view. With rows of 20,
    // a height of 200, index 30 and depth 2 these are 560 and 420: an offset of 0 becomes 420, 600
    // becomes 560, and 500 stays. In a view too low for both, `below` wins.
    const above = (index - Math.min(row.depth, stickyLevels)) * rowHeight;
    const below = (index + 1) * rowHeight - element.clientHeight;
    element.scrollTop = Math.max(below, Math.min(above, element.scrollTop));
  };
  const { keyToShow } = list.selection;
  const hasCursor = narrowed(() => list.selection.cursorKey !== null);
  // A key whose row is not there yet is kept, and looked for again when `rows` changes. Once shown
  // it is forgotten, else each later change of the rows would scroll back to it.
  useLayoutEffect(() => {
    const index = keyToShow === null ? -1 : rows.findIndex(({ key }) => key === keyToShow);
    if (index < 0) return;
    list.scrollTo(index);
    list.selection.forgetKeyToShow();
  }, [list, rows, keyToShow]);

  useEffect(() => runtime.shortcut.listKeys("Drive", driveKeyNames()), []);

  const { dragging } = list.drive;
  // Sets the attribute on the element directly, so that dragging in and out of the empty area does
  // not render the tree. The effect returns what `autorun` gives back, which stops it.
  useEffect(
    () =>
      autorun(() =>
        scroller.current?.toggleAttribute("data-over", dragging?.isOverEmptyArea ?? false),
      ),
    [dragging],
  );

  const onKeyDown = (event: KeyboardEvent) => {
    // Keys that the list does not use keep what the browser does with them.
    if (!event.altKey && list.press(event)) event.preventDefault();
  };
  const [menu] = useState(
    () => new PointMenu(client, (isOpen) => runtime.frame.setDriveMenuOpen(isOpen)),
  );
  // The menu is not part of what is rendered here, so it has to be closed when the view goes.
  useEffect(() => () => menu.close(), [menu]);
  list.focus = () => scroller.current?.focus({ preventScroll: true });
  useFirstEscape(
    () => scroller.current?.contains(document.activeElement) === true && list.escape(),
  );

  list.openMenu = ({ items, select }, point) => menu.open(items, point, select);

  /** The key for the menu means the row that the other keys are on. */
  const onContextMenu = (event: MouseEvent) => {
    // Whoever has prevented the default has already dealt with the event.
    if (event.defaultPrevented) return;
    event.preventDefault();
    // The right mouse button. Other requests are placed by the row with the cursor, and do nothing
    // if that row is not drawn.
    if (event.button === 2) {
      return list.showCreateMenu({ x: event.clientX, y: event.clientY });
    }
    const place = document.getElementById(list.cursorElementId)?.getBoundingClientRect();
    if (!place) return;
    const point = { x: place.left + rowHeight, y: place.bottom, isByKey: true };
    list.showMenu(list.cursorRow, point);
  };
  const onClick = ({ target, currentTarget }: MouseEvent) => {
    // React passes on clicks from portals too. `contains` leaves these out, so that a click in a
    // popover of a row does not clear the selection.
    const isOnRow = target instanceof Element && target.closest("[role=treeitem]");
    if (!isOnRow && currentTarget.contains(target as Node)) list.selection.clear();
  };

  return (
    <Scroller
      ref={scroller}
      role="tree"
      data-drive-list
      data-own-keys="list"
      aria-label={label}
      aria-multiselectable
      aria-activedescendant={hasCursor ? list.cursorElementId : undefined}
      tabIndex={0}
      onKeyDown={onKeyDown}
      onClick={onClick}
      // A row may go while a dialog that a button in it has opened is shown.
      onFocus={({ target }) => passFocusOn(target, () => list.focus())}
      onContextMenu={onContextMenu}
      {...dropProps(null, list)}
    >
      <TreeVirtualSizer role="presentation" style={{ height: rows.length * rowHeight }}>
        {rowsToDraw(rows, start, end, dragging?.grabbed?.key).map(({ row, index, end }) => {
          // This `end` is the row's own, not that of the range in view. A folder at index 3 with
          // an end of 8 gets a place five rows high and sticks within it; a row with an end of 4
          // has nothing below to stick over.
          const isSticky = end > index + 1 && row.depth < stickyLevels;
          const Row = row.key.startsWith(LOAD_MORE_KEY_PREFIX) ? LoadMoreRow : DriveRow;
          return (
            <Place
              key={row.key}
              role="presentation"
              style={{ top: index * rowHeight, height: (end - index) * rowHeight }}
            >
              <TreeStickyRow
                role="presentation"
                stickyTop={row.depth * rowHeight}
                rowHeight={rowHeight}
                style={isSticky ? undefined : { position: "static" }}
              >
                <Row row={row} list={list} />
              </TreeStickyRow>
            </Place>
          );
        })}
      </TreeVirtualSizer>
      <RowWarning list={list} scroller={scroller} rowHeight={rowHeight} />
    </Scroller>
  );
});
