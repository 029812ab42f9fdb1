/*
 * Draws the rows of a mention popup as a listbox in a portal, while keyboard focus stays in the
 * editor. The popup holds the state: its rows, selected index and open category are read during
 * render, so the observers redraw when these change. Layout effects then place the panel by the
 * caret's rectangle and point the field's ARIA attributes at the selected row. Escape is the one
 * key handled here; the others reach the popup through the editor.
 */
import { t } from "@lingui/core/macro";
import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { observer } from "mobx-react-lite";
import { useEffect, useId, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import styled from "styled-components";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { composerMenuSurface } from "../../components/menu/composer-menu-style.ts";
import { ownEscapeAttribute, usePortalContainer } from "../../components/overlay/inside-panel.ts";
import { fontSizes } from "../../components/tokens/sizes.ts";
import { Divider, MentionMenuRow, MenuRow, rowKey } from "./mention-menu-row.tsx";
import type { MentionPopup } from "./mention-popup.ts";
import { mentionMenuSize, placeMentionMenu } from "./place-mention-menu.ts";

const Panel = styled.div`
  ${composerMenuSurface}
  position: fixed;
  z-index: 2100;
  display: flex;
  flex-direction: column;
  width: ${mentionMenuSize.width}px;
  max-width: calc(100vw - 16px);
  font-size: ${fontSizes.body}px;
  pointer-events: auto;
  user-select: none;
  cursor: default;
`;

const List = styled.div`
  overflow-y: auto;
  scrollbar-width: thin;
`;

const BackRow = styled(MenuRow)`
  height: 26px;
  color: var(--text-secondary);
`;

/** The "@" menu. It is drawn only while it has rows. */
export const MentionMenu = observer(function MentionMenu({ popup }: { popup: MentionPopup }) {
  const container = usePortalContainer() ?? document.body;
  return popup.rows.length > 0 ? createPortal(<OpenMenu popup={popup} />, container) : null;
});

/**
 * A component of its own, so that its effects live only while there are rows: when the last row
 * goes it unmounts, and the Escape listener and the ARIA attributes go with it.
 */
const OpenMenu = observer(function OpenMenu({ popup }: { popup: MentionPopup }) {
  const { rows, picker, suggestion } = popup;
  const { selectedIndex, openCategoryLabel } = picker;
  const panel = useRef<HTMLDivElement>(null);
  const listId = useId();
  const field = suggestion?.editor.view.dom;

  // biome-ignore lint/correctness/useExhaustiveDependencies: rows and category decide the height
  useLayoutEffect(() => {
    // The rectangle is asked for on each call, because the caret may have moved by the time the
    // window is resized.
    const place = () => placePanel(panel.current, suggestion?.clientRect?.());
    place();
    window.addEventListener("resize", place);
    return () => window.removeEventListener("resize", place);
  }, [suggestion, rows, openCategoryLabel]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: rows and index say which element is selected
  useLayoutEffect(() => {
    const option = panel.current?.querySelector("[aria-selected=true]");
    option?.scrollIntoView({ block: "nearest" });
    // When no row is selected nothing is set, and the cleanup of the previous run has already
    // removed the old attributes.
    if (!field || !option) return;
    // A screen reader follows the keyboard, which stays in the field.
    field.setAttribute("aria-controls", listId);
    field.setAttribute("aria-activedescendant", option.id);
    return () => {
      field.removeAttribute("aria-controls");
      field.removeAttribute("aria-activedescendant");
    };
  }, [rows, selectedIndex, field, listId]);

  // At the window, so before the page's shortcuts and dialogs, whose Escape refuses or discards.
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      // During composition Escape belongs to the input method, so the menu stays open.
      if (event.key !== "Escape" || isComposingKey(event)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      popup.close();
    };
    window.addEventListener("keydown", onKeyDown, true);
    // The capture flag has to match the one used for adding, or the listener would stay behind.
    return () => window.removeEventListener("keydown", onKeyDown, true);
  }, [popup]);

  return (
    // The editor keeps the keyboard and its caret.
    <Panel
      ref={panel}
      {...{ [ownEscapeAttribute]: "" }}
      onMouseDown={(event) => event.preventDefault()}
    >
      {openCategoryLabel && (
        <>
          <BackRow onMouseDown={() => picker.closeCategory?.()}>
            <CaretLeftIcon size={12} />
            {openCategoryLabel}
          </BackRow>
          <Divider />
        </>
      )}
      <List id={listId} role="listbox" aria-label={t`Mentions`}>
        {rows.map((row, index) => (
          <MentionMenuRow
            key={rowKey(row, index)}
            id={`${listId}${index}`}
            {...{ popup, row, index }}
            isSelected={index === selectedIndex}
          />
        ))}
      </List>
    </Panel>
  );
});

function placePanel(panel: HTMLElement | null, caret: DOMRect | null | undefined) {
  if (!panel) return;
  const { style } = panel;
  // Without a caret rectangle the panel stays mounted but unseen, and the next call that gets one
  // shows it again.
  style.visibility = caret ? "" : "hidden";
  if (!caret) return;
  // Lifts the limit of the last placement before offsetHeight is read. A panel once shrunk to
  // 308px would otherwise measure no more than that, however many rows it has now.
  style.maxHeight = `${mentionMenuSize.maxHeight}px`;
  const viewport = { width: window.innerWidth, height: window.innerHeight };
  const { top, left, maxHeight } = placeMentionMenu(caret, viewport, panel.offsetHeight);
  Object.assign(style, { top: `${top}px`, left: `${left}px`, maxHeight: `${maxHeight}px` });
}
