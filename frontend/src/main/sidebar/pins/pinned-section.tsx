/*
 * Shows the pins as a section that can be collapsed, and lets the user reorder them by dragging.
 * The pins and the collapsed state live in the sidebarPins store; only the ids of the dragged row
 * and of the row under it are kept here, for the marks during a drag. A drag carries the pin's id
 * under a type of its own, the rows accept it by that type, and the drop hands both ids to the
 * store.
 */
import { t } from "@lingui/core/macro";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { observer } from "mobx-react-lite";
import { type DragEvent, useState } from "react";
import styled from "styled-components";
import { sidebarPillGutter, sidebarRowInset } from "../../../components/tokens/sidebar-metrics.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { PinnedItemRow } from "./pinned-item-row.tsx";

const pinDragType = "application/x-tovane-sidebar-pin";

const Section = styled.section`
  display: flex;
  flex: none;
  flex-direction: column;
  max-height: 35%;
  padding: ${spacing.sm}px 0;
  border-bottom: 1px solid var(--border);
`;

/**
 * The caret is hidden by its opacity, so it keeps its place and nothing moves when it appears on
 * hover or focus.
 */
const SectionToggle = styled.button`
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.sm}px;
  height: var(--sidebar-row-height);
  padding: 0 ${sidebarPillGutter + sidebarRowInset + 2}px;
  border: 0;
  background: transparent;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
  font-weight: 500;

  &:not(:hover, :focus-visible) svg {
    opacity: 0;
  }
`;

/**
 * Scrolls by itself once the section has reached its 35%, and a scroll that hits the end does not
 * carry on to what lies around it.
 */
const Rows = styled.div`
  overflow: hidden auto;
  overscroll-behavior: contain;
  -webkit-app-region: no-drag;
`;

/** The apps, files and other tabs that the user keeps above every tab of the sidebar. */
export const PinnedSection = observer(function PinnedSection() {
  const { sectionItems, sections } = runtime.panes.sidebarPins;
  if (sectionItems.length === 0) return null;
  const isCollapsed = sections.isCollapsed("pinned");
  const Caret = isCollapsed ? CaretRightIcon : CaretDownIcon;
  return (
    <Section aria-label={t`Pinned`}>
      <SectionToggle
        type="button"
        aria-expanded={!isCollapsed}
        onClick={() => sections.toggle("pinned")}
      >
        {t`Pinned`}
        <Caret size={10} weight="bold" />
      </SectionToggle>
      {!isCollapsed && <PinnedRows />}
    </Section>
  );
});

const PinnedRows = observer(function PinnedRows() {
  const pins = runtime.panes.sidebarPins;
  const [draggingId, setDraggingId] = useState<string | null>(null);
  const [overId, setOverId] = useState<string | null>(null);

  // Also runs when a drag is cancelled, so that no mark stays behind.
  const onDragEnd = () => {
    setDraggingId(null);
    setOverId(null);
  };
  // During a dragover the browser reveals the types but not the data, so only the type can tell a
  // pin from a file or a text.
  const accepts = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes(pinDragType);
  // With pin a dragged over pin b, b gets the drop mark; while a is over itself, the second
  // condition keeps it unmarked.
  const dragProps = (id: string) => ({
    isDragging: id === draggingId,
    isDropTarget: id === overId && id !== draggingId,
    onDragEnd,
    onDragStart({ dataTransfer }: DragEvent) {
      dataTransfer.effectAllowed = "move";
      dataTransfer.setData(pinDragType, id);
      setDraggingId(id);
    },
    // The rows of a pinned folder would take another pin into that folder, for all members.
    onDragOverCapture(event: DragEvent) {
      if (!accepts(event)) return;
      // The browser allows a drop only where the dragover was cancelled. Stopping the event in the
      // capture phase keeps it from handlers further inside the row.
      event.preventDefault();
      event.stopPropagation();
      event.dataTransfer.dropEffect = "move";
      setOverId(id);
    },
    onDropCapture(event: DragEvent) {
      if (!accepts(event)) return;
      event.preventDefault();
      event.stopPropagation();
      // The dragged id is read from the transfer, which the browser opens for reading at the drop.
      pins.reorder(event.dataTransfer.getData(pinDragType), id);
      onDragEnd();
    },
  });

  return (
    <Rows>
      {pins.sectionItems.map((pin) => (
        <PinnedItemRow key={pin.id} pin={pin} {...dragProps(pin.id)} />
      ))}
    </Rows>
  );
});
