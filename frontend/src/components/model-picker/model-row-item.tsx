/*
 * Draws one model of the list as a row placed by its offset, with a button for its options if it
 * has any. Pointer and focus on a row are both told to the side card state that the list's rows
 * share, and a click hands the row to `onSelect`. The list finds a drawn row again through the
 * model id kept in its data attribute.
 */
import { t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { SlidersHorizontalIcon } from "@phosphor-icons/react/SlidersHorizontal";
import { observer } from "mobx-react-lite";
import styled from "styled-components";
import { composerMenuItem } from "../menu/composer-menu-style.ts";
import { oneLine } from "../tokens/one-line.ts";
import { spacing } from "../tokens/sizes.ts";
import { listMetrics } from "./model-list-layout.ts";
import { hasSettings, type ModelRow } from "./model-rows.ts";
import type { SideCardState } from "./side-card-state.ts";

/**
 * Out of the normal flow, so rows that are not drawn leave their space empty. The height must be
 * the one the layout counts with, or rows would overlap or gape.
 */
const Row = styled.div`
  ${composerMenuItem}
  position: absolute;
  inset-inline: 0;
  height: ${listMetrics.row}px;

  &:focus-within {
    background: var(--bg-hover);
  }
`;

/**
 * The first column stays 14px wide without a check mark, so labels line up. The wider padding
 * applies if the options button follows: that covers 6 + 28 = 34px from the right edge.
 */
const Item = styled.button`
  display: grid;
  grid-template-columns: 14px minmax(0, 1fr);
  align-items: center;
  gap: ${spacing.md}px;
  width: 100%;
  height: 100%;
  padding: 0 ${spacing.lg}px;
  border: none;
  outline: none;
  background: none;
  color: var(--text-primary);
  font: inherit;
  text-align: left;
  cursor: default;

  &:not(:last-child) {
    padding-right: 40px;
  }

  & > span {
    ${oneLine}
    grid-column: 2;
  }
`;

/**
 * 6px above, 28px of button and 6px below fill the row's 40px.
 */
const SettingsButton = styled.button`
  position: absolute;
  top: 6px;
  right: 6px;
  display: grid;
  place-content: center;
  width: 28px;
  height: 28px;
  padding: 0;
  border: none;
  border-radius: 50%;
  background: none;
  color: var(--text-muted);
  cursor: default;

  &[aria-expanded="true"] {
    background: var(--bg-active);
    color: var(--text-primary);
  }
`;

interface ModelRowItemProps {
  row: ModelRow;
  /**
   * In pixels from the top of the whole list, section titles included, not from the visible part.
   */
  top: number;
  isSelected: boolean;
  sideCard: SideCardState;
  onSelect(row: ModelRow): void;
}

/** Not an item of the menu around it, which would draw all its items again whenever the focus moves. */
export const ModelRowItem = observer(function ModelRowItem(props: ModelRowItemProps) {
  const { row, top, isSelected, sideCard, onSelect } = props;
  const { modelId } = row;
  return (
    <Row data-model-row style={{ top }} onPointerEnter={() => sideCard.hover(modelId)}>
      <Item
        type="button"
        role="menuitemradio"
        aria-checked={isSelected}
        tabIndex={-1}
        data-model-menu-item={modelId}
        onFocus={() => sideCard.hover(modelId)}
        onClick={() => onSelect(row)}
      >
        {isSelected && <CheckIcon weight="bold" size={14} />}
        <span>{row.label}</span>
      </Item>
      {hasSettings(row) && (
        <SettingsButton
          type="button"
          // A menu can hold no such button. The right arrow leads from the model to its options.
          aria-hidden
          aria-label={t`Model options`}
          aria-expanded={sideCard.showsSettingsOf(modelId)}
          tabIndex={-1}
          onMouseDown={(event) => event.preventDefault()}
          onPointerEnter={() => sideCard.showSettings(modelId)}
          onPointerLeave={() => sideCard.closeSettingsSoon()}
        >
          <SlidersHorizontalIcon size={14} />
        </SettingsButton>
      )}
    </Row>
  );
});

/** Null for a model whose row is not drawn just now. */
export function findModelItem(list: HTMLElement, modelId: string): HTMLElement | null {
  // Ids are free text to the selector: a quote or backslash in one would break the quoted value if
  // it were not escaped.
  return list.querySelector(`[data-model-menu-item="${CSS.escape(modelId)}"]`);
}
