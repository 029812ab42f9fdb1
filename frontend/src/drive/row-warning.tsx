/*
 * Shows a bubble under the row that the drive's current warning names. Its place is reckoned from
 * the index of the row and the box of the scroller, not measured on the row, so the row's element
 * need not be looked up. It is then drawn into the body, outside the list.
 */
import { WifiSlashIcon } from "@phosphor-icons/react/WifiSlash";
import { observer } from "mobx-react-lite";
import type { RefObject } from "react";
import { createPortal } from "react-dom";
import styled, { keyframes } from "styled-components";
import { smoothCorners } from "../components/tokens/corners.ts";
import { documentLayers } from "../components/tokens/layers.ts";
import { fontSizes, spacing } from "../components/tokens/sizes.ts";
import type { DriveList } from "./drive-list.ts";

const slideIn = keyframes`
  from { opacity: 0; translate: 0 -4px; }
`;

/**
 * Fixed, because its place is given in viewport coordinates. It takes no pointer events, so that
 * the rows it covers can still be pressed.
 */
const Bubble = styled.div`
  position: fixed;
  z-index: ${documentLayers.dialog};
  display: flex;
  align-items: center;
  gap: ${spacing.sm}px;
  padding: ${spacing.sm}px ${spacing.md}px;
  background: var(--orange);
  color: black;
  font-size: ${fontSizes.small}px;
  pointer-events: none;
  user-select: none;
  animation: ${slideIn} 150ms;
  ${smoothCorners("var(--radius-md)")}
`;

interface RowWarningProps {
  list: DriveList;
  scroller: RefObject<HTMLElement | null>;
  rowHeight: number;
}

/** Tells below a row why what was asked of it can't be done now. */
export const RowWarning = observer(function RowWarning(props: RowWarningProps) {
  const { list, scroller, rowHeight } = props;
  const { rowKey, message, isOffline } = list.drive.warning;
  // Without a rowKey, or when that row is no longer among the rows, this is -1 and nothing is
  // drawn.
  const index = rowKey ? list.drive.rows.findIndex(({ key }) => key === rowKey) : -1;
  const element = scroller.current;
  if (index < 0 || !element) return null;
  const { left, top, width } = element.getBoundingClientRect();
  // The lower edge of the row. With the scroller at 100, scrolled by 30, and rows 28 high, index 2
  // gives 100 - 30 + 3 * 28 = 154.
  const place = { left, width, top: top - element.scrollTop + (index + 1) * rowHeight };
  // The list cuts off whatever stands over its edge.
  return createPortal(
    <Bubble role="status" style={place}>
      {isOffline && <WifiSlashIcon size={14} />}
      {message}
    </Bubble>,
    document.body,
  );
});
