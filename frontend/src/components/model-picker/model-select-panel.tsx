/*
 * Shows the model picker: a search field, a scrolled list that draws just the rows near the
 * visible part, and a side card for a model's options. The search and the rows give a layout of
 * fixed offsets; the scroll position then picks which rows of it to draw. Keys are handled in one
 * place on the panel, which moves the real focus from row to row. Choices leave through
 * `onAction`, and a chosen model also asks for the panel's dismissal.
 */
import { t } from "@lingui/core/macro";
import { type KeyboardEvent, useCallback, useEffect, useMemo, useRef, useState } from "react";
import { flushSync } from "react-dom";
import styled from "styled-components";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { composerMenuSurface } from "../menu/composer-menu-style.ts";
import { raised } from "../tokens/colors.ts";
import { fontSizes, spacing } from "../tokens/sizes.ts";
import { drawnRows, layOutModelList, listMetrics, type PlacedRow } from "./model-list-layout.ts";
import { findModelItem, ModelRowItem } from "./model-row-item.tsx";
import {
  choiceForRow,
  hasSettings,
  type ModelPanelAction,
  type ModelPickerState,
  type ModelRow,
  modelPanelWidth,
} from "./model-rows.ts";
import { ModelSideCard } from "./model-side-card.tsx";
import { SideCardState } from "./side-card-state.ts";

/** The menu around the panel takes the focus when it opens, after the panel has. */
const focusAgainMs = 50;

const Panel = styled.div`
  ${composerMenuSurface}
  display: flex;
  flex-direction: column;
  max-height: var(--radix-dropdown-menu-content-available-height);
  outline: none;
  font-size: ${fontSizes.body}px;

  /* The grain lies over the titles too, which else would stand out as bands. */
  &::after {
    z-index: 2;
  }
`;

const Search = styled.input`
  flex: none;
  height: 40px;
  margin: -${spacing.sm}px -${spacing.sm}px ${spacing.sm}px;
  padding: 0 ${spacing.xl}px;
  border: none;
  border-bottom: 1px solid var(--border);
  outline: none;
  background: none;
  color: var(--text-primary);
  font: inherit;

  &::placeholder {
    color: var(--text-muted);
  }
`;

/**
 * `drawnRows` counts on this same maximum height when it works out which rows are visible.
 */
const List = styled.div`
  position: relative;
  max-height: ${listMetrics.maxHeight}px;
  overflow: hidden auto;
  overscroll-behavior: contain;
`;

/** As high as its rows, so that the next one pushes its title away. */
const Section = styled.div`
  position: absolute;
  inset-inline: 0;
  z-index: 1;
  pointer-events: none;

  & > div {
    position: sticky;
    top: 0;
    padding: 0 ${spacing.lg}px;
    background: ${raised("--bg-sidebar")};
    color: var(--text-muted);
    font-size: ${fontSizes.small}px;
    font-weight: 500;
    line-height: ${listMetrics.title}px;
    pointer-events: auto;
  }
`;

const Empty = styled.div`
  color: var(--text-muted);
  line-height: ${listMetrics.empty}px;
  text-align: center;
`;

interface ModelSelectPanelProps extends ModelPickerState {
  onAction(action: ModelPanelAction): void;
  onDismiss(): void;
}

/** The searchable list of models. It reports what the user chooses, and changes nothing itself. */
export function ModelSelectPanel(props: ModelSelectPanelProps) {
  const { rows, selectedModelId, searchPlaceholder, width = modelPanelWidth } = props;
  const [search, setSearch] = useState("");
  // A copy of the list's own scroll position, kept as state so that scrolling draws other rows.
  const [scrollTop, setScrollTop] = useState(0);
  // Made once and shared by the rows, the key handler and the side card, so they agree on which
  // model's card is meant.
  const [sideCard] = useState(() => new SideCardState());
  const panel = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const layout = useMemo(() => layOutModelList(rows, search), [rows, search]);
  // Has the same order as `layout.rows`, so an index found in one holds for the other.
  const listedRows = useMemo(() => layout.rows.map(({ row }) => row), [layout]);

  const { pickerEffort, pickerCostTier, onAction, onDismiss } = props;
  const select = useCallback(
    (row: ModelRow) => {
      // With "low" current, a model that offers low is chosen with it; one that does not gets its
      // own effort, and one without efforts gets none.
      const choice = choiceForRow(row, pickerEffort, pickerCostTier);
      onAction({ type: "select", modelId: row.modelId, ...choice });
      onDismiss();
    },
    [pickerEffort, pickerCostTier, onAction, onDismiss],
  );

  useEffect(() => {
    const focus = () => {
      // The options beside the list lie outside the panel.
      if (sideCard.hasKeyboard || panel.current?.contains(document.activeElement)) return;
      // Without a search placeholder there is no field, and the panel itself takes the keys.
      (field.current ?? panel.current)?.focus({ preventScroll: true });
    };
    focus();
    const timer = setTimeout(focus, focusAgainMs);
    return () => {
      clearTimeout(timer);
      sideCard.clear();
    };
  }, [sideCard]);

  // Scrolls no further than needed to show the row with room for a title above it. In a list 320
  // high, a row at 400 allows positions from 400 + 40 - 320 = 120 to 400 - 38 = 362: from 0 the
  // list goes to 120, from 500 to 362, and from 200 it stays.
  const focusRow = ({ row, top }: PlacedRow) => {
    const { current } = list;
    if (!current) return;
    const belowTitle = top - listMetrics.title - listMetrics.belowTitle;
    const atBottom = top + listMetrics.row - current.clientHeight;
    current.scrollTop = Math.max(atBottom, Math.min(current.scrollTop, belowTitle));
    // The target row may not be drawn yet, and the scroll event comes too late. Rendering at once
    // puts its element in place for the lookup below.
    flushSync(() => setScrollTop(current.scrollTop));
    findModelItem(current, row.modelId)?.focus({ preventScroll: true });
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const { key, target } = event;
    // Comes before the returns below, so handlers further out do not react to keys that are passed
    // over here either.
    event.stopPropagation();
    // While an input method composes text, Enter and the arrows belong to it.
    if (isComposingKey(event.nativeEvent)) return;
    if (key === "Escape") onDismiss();
    // What is typed on a row goes on in the search.
    if (/^(\S|Backspace)$/.test(key)) field.current?.focus();
    // Tab would otherwise carry the focus out of the panel.
    if (key === "Tab") event.preventDefault();
    const { modelMenuItem } = (target as HTMLElement).dataset;
    // Is -1 when the key comes from the search field or the panel, which carry no model id; `row`
    // is then undefined.
    const place = listedRows.findIndex(({ modelId }) => modelId === modelMenuItem);
    const row = listedRows[place];
    const [first] = listedRows;
    // Enter takes the best placed match only after a real search. With blanks alone the whole list
    // is shown, and its first model would be an accident.
    if (key === "Enter" && target === field.current && search.trim() && first) {
      event.preventDefault();
      return select(first);
    }
    // In the search field `row` is undefined, so the right arrow still moves the caret.
    if (key === "ArrowRight" && row && hasSettings(row)) sideCard.enterSettings(row.modelId);
    if (key !== "ArrowDown" && key !== "ArrowUp") return;
    event.preventDefault();
    // From the field, down gives 0 and up gives -1, which `at` reads as the last row. Down on the
    // last of 5 rows gives 5 % 5 = 0, the first again. In an empty list the remainder is NaN, `at`
    // finds nothing, and the focus stays.
    const next = key === "ArrowDown" ? place + 1 : Math.max(place, 0) - 1;
    const placed = layout.rows.at(next % layout.rows.length);
    if (placed) focusRow(placed);
  };

  return (
    <Panel ref={panel} tabIndex={-1} style={{ width }} onKeyDown={onKeyDown}>
      {searchPlaceholder && (
        <Search
          ref={field}
          aria-label={searchPlaceholder}
          placeholder={searchPlaceholder}
          spellCheck={false}
          value={search}
          onChange={({ target }) => {
            setSearch(target.value);
            // Shows the new matches from the top. Until the scroll event arrives, `drawnRows`
            // limits the old position to the new height.
            list.current?.scrollTo({ top: 0 });
          }}
        />
      )}
      <List
        ref={list}
        role="menu"
        aria-label={t`Model`}
        onScroll={({ currentTarget }) => setScrollTop(currentTarget.scrollTop)}
      >
        {layout.rows.length === 0 && <Empty>{t`No matches`}</Empty>}
        <div style={{ height: layout.height }}>
          {layout.sections.map(({ kind, top, height }) => (
            <Section key={kind} style={{ top, height }}>
              <div>{kind === "recommended" ? t`Recommended` : t`More models`}</div>
            </Section>
          ))}
          {drawnRows(layout, scrollTop).map(({ row, top }) => (
            <ModelRowItem
              key={row.modelId}
              row={row}
              top={top}
              isSelected={row.modelId === selectedModelId}
              sideCard={sideCard}
              onSelect={select}
            />
          ))}
        </div>
      </List>
      <ModelSideCard
        state={sideCard}
        rows={listedRows}
        list={list}
        selectedModelId={selectedModelId}
        onSelect={(modelId, choice) => {
          // Unlike `select`, this does not dismiss the panel: just the options close, and the list
          // stays for another choice.
          onAction({ type: "apply", modelId, ...choice });
          sideCard.closeSettings();
        }}
      />
    </Panel>
  );
}
