/*
 * Draws the options of a select with an optional search, and handles pointer and keyboard for
 * them. The search text narrows the options to those shown, and the highlight is an index into
 * that narrowed list, so both must come from the same drawing. Keys from the search and from the
 * options bubble to one handler on the outer element, which moves the highlight, chooses or
 * dismisses. The chosen value is not kept here: it comes in as a prop and choices go out through
 * onAction.
 */
import { t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import styled from "styled-components";
import { takeKeyboard } from "#shared/runtime/ground/page/focus.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { choiceRowStyle } from "../list/choice-row-style.ts";
import { oneLine } from "../tokens/one-line.ts";
import { fontSizes, spacing } from "../tokens/sizes.ts";
import { Unseen } from "../unseen.ts";
import { filterOptions, isChosen, nextEnabled, type SelectPanelOption } from "./select-options.ts";

/**
 * In pixels, a floor for narrow controls: an anchor of 90 gives a list at least 180 wide, one of
 * 300 gives 300.
 */
const smallestWidth = 180;

const Search = styled.input`
  display: block;
  width: 100%;
  padding: ${spacing.md}px ${spacing.lg}px;
  border: 0;
  border-bottom: 1px solid var(--border);
  background: transparent;
  color: var(--text-primary);
  font-size: ${fontSizes.small}px;

  &::placeholder {
    color: var(--text-muted);
  }
`;

const Options = styled.div`
  padding: ${spacing.sm}px;
  overflow: hidden auto;
`;

const Option = styled.button`
  ${choiceRowStyle}

  &[data-highlighted] {
    background: var(--fill-hover);
  }

  &:disabled {
    opacity: 0.4;
  }

  [data-icon] {
    display: flex;
    flex: none;
    align-items: center;
    justify-content: center;
    width: 20px;
    height: 20px;
  }

  [data-text] {
    flex: 1;
    min-width: 0;
  }

  [data-text] > * {
    display: block;
    ${oneLine}
  }

  small {
    color: var(--text-muted);
    font-size: 11px;
  }
`;

const Empty = styled.p`
  padding: ${spacing.md}px;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

interface SelectOptionListProps {
  options: readonly SelectPanelOption[];
  /**
   * A list of values, even an empty one, means that several can be chosen; a string means one.
   */
  value: string | readonly string[];
  /** Without it there is no search. */
  searchPlaceholder?: string | null;
  anchorWidth: number;
  maxHeight?: number;
  onAction(action: { type: "select"; value: string }): void;
  onDismiss(): void;
}

/** The list of a `Select`, in a panel or in the page. */
export function SelectOptionList({
  options,
  value,
  searchPlaceholder,
  anchorWidth,
  maxHeight = 240,
  onAction,
  onDismiss,
}: SelectOptionListProps) {
  const [search, setSearch] = useState("");
  const searchBox = useRef<HTMLInputElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const shown = filterOptions(options, search);
  const hasSeveral = typeof value !== "string";
  const [highlighted, setHighlighted] = useHighlight(shown);

  // Runs once, when the list appears. The search gets the keyboard if there is one, else the
  // option with tabIndex 0, which is the highlighted one. What takeKeyboard returns is handed to
  // React as the cleanup, so the return must stay.
  useEffect(() => {
    return takeKeyboard(() => {
      const first = searchBox.current ?? list.current?.querySelector<HTMLElement>('[tabindex="0"]');
      first?.focus({ preventScroll: true });
    });
  }, []);

  // With no matches shown[highlighted] is undefined, and when all options are disabled the
  // highlight still rests on index 0, so both cases are turned away here. onAction comes before
  // onDismiss, so the owner hears of the choice before the list is closed.
  const choose = (option: SelectPanelOption | undefined) => {
    if (!option || option.disabled) return;
    onAction({ type: "select", value: option.value });
    if (!hasSeveral) onDismiss();
  };

  const moveHighlight = (step: 1 | -1) => {
    if (shown.length === 0) return;
    // An index in shown is also the index of the element, because the listbox holds nothing but
    // the option rows. Another child put before them would send the keyboard to the wrong row.
    const index = nextEnabled(shown, highlighted, step);
    setHighlighted(index);
    (list.current?.children[index] as HTMLElement | undefined)?.focus();
  };

  const actions: Record<string, () => void> = {
    ArrowDown: () => moveHighlight(1),
    ArrowUp: () => moveHighlight(-1),
    Enter: () => choose(shown[highlighted]),
    Escape: onDismiss,
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const action = actions[event.key];
    if (!action || isComposingKey(event.nativeEvent)) return;
    // An option is a button, so Enter on a focused one would also click it and choose a second
    // time; in a list of several that could undo the first choice. Keys without an action return
    // earlier and keep their effect, so typing in the search works.
    event.preventDefault();
    action();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: hears the keys of the search and the options
    <div style={{ minWidth: Math.max(anchorWidth, smallestWidth) }} onKeyDown={onKeyDown}>
      {searchPlaceholder && (
        <Search
          ref={searchBox}
          value={search}
          placeholder={searchPlaceholder}
          aria-label={searchPlaceholder}
          onChange={({ target }) => setSearch(target.value)}
        />
      )}
      {/* What Enter takes. An option to which an arrow leads has the keyboard itself. */}
      {search && <Unseen role="status">{shown[nextEnabled(shown, -1, 1)]?.label}</Unseen>}
      {shown.length === 0 && <Empty>{t`No matches`}</Empty>}
      <Options
        ref={list}
        role="listbox"
        aria-multiselectable={hasSeveral || undefined}
        style={{ maxHeight: withinWindow(maxHeight) }}
      >
        {shown.map((option, index) => (
          <Option
            key={option.value}
            type="button"
            role="option"
            aria-selected={isChosen(option, value)}
            title={option.tooltip}
            disabled={option.disabled}
            tabIndex={index === highlighted ? 0 : -1}
            data-highlighted={index === highlighted || undefined}
            onPointerMove={() => !option.disabled && setHighlighted(index)}
            onClick={() => choose(option)}
          >
            {option.iconMarkup && (
              // biome-ignore lint/security/noDangerouslySetInnerHtml: drawn by the page's own select
              <span data-icon="" dangerouslySetInnerHTML={{ __html: option.iconMarkup }} />
            )}
            <span data-text="">
              <span>{option.label}</span>
              {option.subtitle && <small>{option.subtitle}</small>}
            </span>
            {isChosen(option, value) && <CheckIcon size={12} weight="bold" />}
          </Option>
        ))}
      </Options>
    </div>
  );
}

/** Each change of what is shown puts the highlight back on the first option that can be chosen. */
function useHighlight(shown: readonly SelectPanelOption[]) {
  // Starting from -1 with step 1 tries index 0 first. If that one is disabled and the next is not,
  // the result is 1.
  const [highlighted, setHighlighted] = useState(() => nextEnabled(shown, -1, 1));
  // Compared as text because filterOptions makes a new array at each drawing with a search, and
  // comparing arrays would reset the highlight every time. Labels and icons are left out, so icon
  // markup that arrives later does not move the highlight.
  const shownValues = shown.map(({ value, disabled }) => `${value}\n${disabled}`).join("\n");
  const [highlightedIn, setHighlightedIn] = useState(shownValues);
  // Setting state while drawing makes React discard this pass and draw again at once, so an old
  // index is not shown against new options. The condition ends the repetition: the second pass
  // finds equal text.
  if (highlightedIn !== shownValues) {
    setHighlightedIn(shownValues);
    setHighlighted(nextEnabled(shown, -1, 1));
  }
  return [highlighted, setHighlighted] as const;
}

/** A low window has less room beside the control; the search above the options takes its part of it. */
function withinWindow(maxHeight: number): string {
  // Where the Radix variable is not set, the height of the window stands in. With maxHeight 240,
  // 600px of room gives 240px, and 200px gives 160px.
  return `min(${maxHeight}px, calc(var(--radix-popover-content-available-height, 100vh) - 40px))`;
}
