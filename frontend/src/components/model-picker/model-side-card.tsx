/*
 * Draws one floating card beside a row of the model list, holding either the model's description
 * and context window or its cost tier and effort options. The shared state names the model and
 * tells which of the two is shown; pointer and keys in the card write back to that state, and a
 * picked option goes out through onSelect. After each drawing and each scroll of the list the card
 * is measured and placed again. When the options take the keyboard, focus moves from the row into
 * the card, and it returns when they close.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import styled from "styled-components";
import {
  costTierDescription,
  costTierLabel,
  effortDescription,
  effortLabel,
} from "#shared/runtime/conversation/models/model-labels.ts";
import { composerMenuSurface } from "../menu/composer-menu-style.ts";
import { usePortalContainer } from "../overlay/inside-panel.ts";
import { fontSizes, spacing } from "../tokens/sizes.ts";
import { MenuOption, menuOptionStyle } from "./menu-option.tsx";
import { findModelItem } from "./model-row-item.tsx";
import type { ModelChoice, ModelRow } from "./model-rows.ts";
import { cleanModelDescription, tokenCountLabel } from "./model-texts.ts";
import { placeSideCard } from "./place-side-card.ts";
import type { SideCardState } from "./side-card-state.ts";

/**
 * The info card draws nothing when it has no text to show, and :empty then hides the frame, which
 * would otherwise stand there as a blank box.
 */
const Card = styled.div`
  ${composerMenuSurface}
  position: fixed;
  z-index: 2002;
  width: 280px;
  max-height: calc(100vh - 16px);
  overflow-y: auto;
  pointer-events: auto;

  &:empty {
    display: none;
  }

  & > [role="group"] + [role="group"] {
    margin-top: ${spacing.sm}px;
    padding-top: ${spacing.sm}px;
    border-top: 1px solid var(--border);
  }
`;

const Info = styled.div`
  display: grid;
  gap: ${spacing.md}px;
  padding: 10px ${spacing.lg}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  line-height: 1.45;
  white-space: pre-line;
  overflow-wrap: anywhere;

  & > strong {
    color: var(--text-primary);
    font-size: ${fontSizes.body}px;
    font-weight: 600;
  }
`;

const Context = styled.span`
  padding-top: ${spacing.md}px;
  border-top: 1px solid var(--border);
  color: var(--text-muted);
`;

const Option = styled.button`
  ${menuOptionStyle}

  &:focus {
    background: var(--bg-hover);
  }
`;

interface ModelSideCardProps {
  state: SideCardState;
  /** The rows that the list has now. */
  rows: readonly ModelRow[];
  /**
   * What scrolls beside the card; while it is null the card is not placed.
   */
  list: RefObject<HTMLElement | null>;
  selectedModelId: string;
  /**
   * The choice holds just the one setting that was clicked, such as an effort without a cost tier.
   */
  onSelect(modelId: string, choice: ModelChoice): void;
}

/** Stands beside the row that was pointed at last, with the model's description or its options. */
export const ModelSideCard = observer(function ModelSideCard(props: ModelSideCardProps) {
  const { state, rows, list, selectedModelId, onSelect } = props;
  const card = useRef<HTMLDivElement>(null);
  const container = usePortalContainer() ?? document.body;
  const row = rows.find(({ modelId }) => modelId === state.modelId);

  useEffect(() => {
    // Once the row is gone from the list the state is cleared too, so the card does not come back
    // by itself if the row returns.
    if (!row) state.clear();
  }, [row, state]);

  // After every drawing: the card may have another height, and its row another place.
  useLayoutEffect(() => {
    const { current } = list;
    if (!row || !current) return;
    const place = () =>
      card.current && moveBeside(card.current, findModelItem(current, row.modelId));
    place();
    current.addEventListener("scroll", place, { passive: true });
    return () => current.removeEventListener("scroll", place);
  });

  // Read while drawing, so that the observer draws again and the effect below runs when it
  // changes.
  const { hasKeyboard } = state;
  useEffect(() => {
    if (!hasKeyboard) return;
    const item = document.activeElement as HTMLElement | null;
    const options = optionsIn(card.current);
    (options.find(({ ariaChecked }) => ariaChecked === "true") ?? options[0])?.focus();
    // The row gets the keyboard back, unless typing has led it to the search.
    return () => {
      if (!document.activeElement?.matches("input")) item?.focus({ preventScroll: true });
    };
  }, [hasKeyboard]);

  const onKeyDown = (event: KeyboardEvent) => {
    const { key, target } = event;
    if (key === "ArrowLeft") {
      state.closeSettings();
    } else if (key === "ArrowDown" || key === "ArrowUp") {
      const options = optionsIn(card.current);
      // Wraps at both ends: of three options, down from the last gives 3 % 3 = 0, the first, and
      // up from the first gives -1, which at() reads as the last.
      const next = options.indexOf(target as HTMLElement) + (key === "ArrowDown" ? 1 : -1);
      options.at(next % options.length)?.focus();
    } else {
      return;
    }
    event.preventDefault();
    // React events climb from a portal through the component tree, so key handlers above the card
    // would otherwise get the arrow as well.
    event.stopPropagation();
  };

  // Stands after all hooks, which must run in the same order at each drawing.
  if (!row) return null;
  const showsSettings = state.showsSettingsOf(row.modelId);
  return createPortal(
    <Card
      ref={card}
      data-model-info-card
      onKeyDown={onKeyDown}
      onMouseDown={(event) => event.preventDefault()}
      onPointerEnter={() => state.keepSettings()}
      onPointerLeave={() => state.closeSettingsSoon()}
    >
      {showsSettings ? (
        <ModelSettingsCard row={row} selectedModelId={selectedModelId} onSelect={onSelect} />
      ) : (
        <ModelInfoCard row={row} />
      )}
    </Card>,
    container,
  );
});

function optionsIn(card: HTMLElement | null): HTMLElement[] {
  return [...(card?.querySelectorAll("button") ?? [])];
}

function moveBeside(card: HTMLElement, item: HTMLElement | null) {
  // With no element to stand beside, the card is hidden where it is, and it shows again at the
  // next placing that finds one.
  card.style.visibility = item ? "" : "hidden";
  if (!item) return;
  const { left, top } = placeSideCard(
    item.getBoundingClientRect(),
    { width: card.offsetWidth, height: card.offsetHeight },
    { width: window.innerWidth, height: window.innerHeight },
  );
  card.style.left = `${left}px`;
  card.style.top = `${top}px`;
}

function ModelInfoCard({ row }: { row: ModelRow }) {
  const description = cleanModelDescription(row.description);
  const tokens = tokenCountLabel(row.contextWindow);
  if (!description && !tokens) return null;
  return (
    <Info>
      <strong>{row.title}</strong>
      {description && <span>{description}</span>}
      {tokens && <Context>{t`${tokens} context window`}</Context>}
    </Info>
  );
}

const settingTexts = {
  costTier: { labelOf: costTierLabel, descriptionOf: costTierDescription },
  effort: { labelOf: effortLabel, descriptionOf: effortDescription },
};

type ModelSettingsCardProps = { row: ModelRow } & Pick<
  ModelSideCardProps,
  "selectedModelId" | "onSelect"
>;

function ModelSettingsCard({ row, selectedModelId, onSelect }: ModelSettingsCardProps) {
  // Null options leave the group out; Card draws its dividing line only between two groups.
  const group = (setting: keyof ModelChoice, options: string[] | null, current: string | null) =>
    options && (
      // biome-ignore lint/a11y/useSemanticElements: a part of a menu, not of a form
      <div role="group">
        {options.map((option) => {
          // The effective value of a model that is not selected stays unchecked, so a card may
          // have no checked option, and the keyboard then starts at the first.
          const isChecked = row.modelId === selectedModelId && option === current;
          return (
            <Option
              key={option}
              type="button"
              role="menuitemradio"
              aria-checked={isChecked}
              tabIndex={-1}
              onClick={() => onSelect(row.modelId, { [setting]: option })}
            >
              <MenuOption
                label={settingTexts[setting].labelOf(option)}
                description={settingTexts[setting].descriptionOf(option)}
                isChecked={isChecked}
              />
            </Option>
          );
        })}
      </div>
    );
  return (
    <>
      {group("costTier", row.costTierOptions, row.effectiveCostTier)}
      {group("effort", row.effortOptions, row.effectiveEffort)}
    </>
  );
}
