/*
 * Draws a button that shows what is chosen and opens a list of options to choose from. The same
 * list data goes one of two ways: to a panel through the overlay client, or to a SelectOptionList
 * in a popover of the page. Both report a choice to one function, which calls onChange and closes
 * a list that takes a single value. The value belongs to the caller, while this component keeps
 * whether the list is wanted open, the measured widths and the markup of the icons.
 */
import { t } from "@lingui/core/macro";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import styled, { css } from "styled-components";
import { joinList } from "#shared/locale/lists.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { fieldStyles } from "../field/field-style.ts";
import { useOverlayClient } from "../overlay/inside-panel.ts";
import {
  AnchoredPopover,
  AnchoredPopoverPortal,
  AnchoredPopoverTrigger,
  PopoverContent,
} from "../popover/anchored-popover.tsx";
import { buttonName } from "../popover/button-name.ts";
import { OverlayPopoverTrigger } from "../popover/overlay-popover-trigger.tsx";
import { smoothCorners } from "../tokens/corners.ts";
import { oneLine } from "../tokens/one-line.ts";
import { controlSizeStyle, fontSizes, spacing } from "../tokens/sizes.ts";
import { Tooltip } from "../tooltip/tooltip.tsx";
import { IconMarkups } from "./icon-markups.tsx";
import { SelectOptionList } from "./select-option-list.tsx";
import { isChosen, type SelectOption, toSelectPanelOptions } from "./select-options.ts";

interface SelectProps {
  /** With a list, each choice takes one value in or out, and the options stay open. */
  value: string | readonly string[];
  options: readonly SelectOption[];
  /**
   * Gets the one value that was picked, even where value is a list; the caller then puts it in or
   * takes it out.
   */
  onChange(value: string): void;
  placeholder?: string;
  /** A compact button in place of a field. */
  inline?: boolean;
  variant?: "filled" | "outline";
  disabled?: boolean;
  /** Stands before the value, in a part of its own. */
  prefix?: ReactNode;
  tooltip?: string;
  /** The list has a search when there are more options than this. */
  searchThreshold?: number;
  maxPanelHeight?: number;
  /** False draws the list in the page itself. */
  useBrowserOverlay?: boolean;
  "aria-label"?: string;
  id?: string;
}

const inlineStyle = css`
  height: 24px;
  padding: 0 ${spacing.md}px;
  border: 1px solid transparent;
  background: transparent;
  font-size: ${fontSizes.small}px;
  ${smoothCorners("8px")}

  &:hover:enabled {
    background: var(--fill-hover);
  }
`;

const Control = styled.button<{ $look: "inline" | "filled" | "outline" }>`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  min-width: 0;
  color: var(--text-primary);
  text-align: left;

  ${({ $look }) =>
    $look === "inline"
      ? inlineStyle
      : css`
          width: 100%;
          ${fieldStyles[$look]}
          ${controlSizeStyle("md")}
        `}

  &[data-state="open"],
  &[aria-expanded="true"] {
    border-color: var(--border-strong);
  }

  &:disabled {
    opacity: 0.6;
  }
`;

const Prefix = styled.span`
  display: flex;
  flex: none;
  align-items: center;
  padding-right: ${spacing.md}px;
  border-right: 1px solid var(--border);
  color: var(--text-secondary);
`;

const Value = styled.span`
  flex: 1;
  min-width: 0;
  ${oneLine}

  &[data-placeholder] {
    color: var(--text-muted);
  }
`;

const TooltipAnchor = styled.span`
  display: flex;
  min-width: 0;
`;

/** Chooses from a list that can be searched. */
export function Select({
  value,
  options,
  onChange,
  placeholder = t`Select...`,
  inline = false,
  variant = "filled",
  disabled = false,
  prefix,
  tooltip,
  searchThreshold = 0,
  maxPanelHeight,
  useBrowserOverlay = true,
  ...rest
}: SelectProps) {
  const client = useOverlayClient();
  const [wantsOpen, setOpen] = useState(false);
  // Derived, so that disabling the control closes the list in the same drawing, without an effect
  // to reset the state.
  const isOpen = wantsOpen && !disabled;
  const control = useRef<HTMLButtonElement>(null);
  const prefixSegment = useRef<HTMLSpanElement>(null);
  // Both are 0 until the layout effect has measured, which happens before the browser paints.
  const [{ controlWidth, prefixWidth }, setWidths] = useState({ controlWidth: 0, prefixWidth: 0 });
  // Empty until IconMarkups has read the icons, so the list is first built without them and again
  // once they are there.
  const [iconMarkups, setIconMarkups] = useState<readonly string[]>([]);
  // Follows the order of the options and not that of value. Values without an option are passed
  // over, and if none is left the placeholder is shown.
  const selected = options.filter((option) => isChosen(option, value));
  const shownValue = joinList(selected.map(({ label }) => label)) || placeholder;

  // biome-ignore lint/correctness/useExhaustiveDependencies: what may change the widths
  useLayoutEffect(() => {
    const widthOf = (element: Element | null) => element?.getBoundingClientRect().width ?? 0;
    // Handing back the old object tells React that nothing changed and spares a drawing. Rounding
    // serves the same end: 119.8 and 120.4 both count as 120.
    setWidths((before) => {
      const after = {
        controlWidth: Math.round(widthOf(control.current)),
        prefixWidth: Math.round(widthOf(prefixSegment.current)),
      };
      const isSame =
        before.controlWidth === after.controlWidth && before.prefixWidth === after.prefixWidth;
      return isSame ? before : after;
    });
  }, [prefix, isOpen, inline, options.length, shownValue]);

  // The caller's id and aria-label are spread first, so they cannot replace the ref that is
  // measured, the type or the disabled state. type="button" keeps a click from submitting a form
  // around it. With an aria-label the shown value becomes the description, else it would go
  // unread.
  const button = (
    <Control
      {...rest}
      // A button with a name of its own is read by that alone, without what it shows.
      aria-description={rest["aria-label"] && shownValue}
      ref={control}
      type="button"
      disabled={disabled}
      $look={inline ? "inline" : variant}
    >
      {prefix && <Prefix ref={prefixSegment}>{prefix}</Prefix>}
      {selected[0]?.icon}
      <Value data-placeholder={selected.length > 0 ? undefined : ""}>{shownValue}</Value>
      <CaretDownIcon size={10} weight="bold" />
    </Control>
  );
  // Made of plain data, since a panel cannot be sent React nodes: icons travel as markup. The
  // search depends on the count of options: with the default threshold of 0 a single option brings
  // it, while 2 options against a threshold of 4 give null and no search.
  const list = {
    options: toSelectPanelOptions(options, iconMarkups),
    value,
    searchPlaceholder: options.length > searchThreshold ? t`Search...` : null,
    anchorWidth: controlWidth,
    maxHeight: maxPanelHeight,
  };
  // Used by both ways of opening, so the list stands alike in each. The offset moves it past the
  // prefix: a prefix 48 wide starts the list 48px in, and without a prefix it starts at the
  // control's edge.
  const placement = {
    side: "bottom",
    align: "start",
    sideOffset: 4,
    alignOffset: prefixWidth,
  } as const;
  // Tests the type of value as SelectOptionList does, so both agree on when a choice closes the
  // list. With a list of values it stays open for the next choice.
  const choose = (chosen: string) => {
    onChange(chosen);
    if (typeof value === "string") setOpen(false);
  };

  // The panel needs an overlay client as well as the caller's consent; lacking either, the list is
  // drawn in the page. There the popover's own focusing is prevented, because SelectOptionList
  // moves the keyboard itself and the two would compete.
  const select =
    client && useBrowserOverlay ? (
      <OverlayPopoverTrigger
        open={isOpen}
        onOpenChange={setOpen}
        contentKey={PanelContentKey.SelectPanel}
        contentProps={list}
        onAction={(action) => choose(String(action.value))}
        dismissOnFocusOutside
        dismissOnInteractOutside
        {...placement}
      >
        {button}
      </OverlayPopoverTrigger>
    ) : (
      <AnchoredPopover open={isOpen} onOpenChange={setOpen}>
        <AnchoredPopoverTrigger asChild>{button}</AnchoredPopoverTrigger>
        <AnchoredPopoverPortal>
          <PopoverContent
            aria-label={buttonName(control.current)}
            {...placement}
            collisionPadding={8}
            onOpenAutoFocus={(event) => event.preventDefault()}
          >
            <SelectOptionList
              {...list}
              onAction={(action) => choose(action.value)}
              onDismiss={() => setOpen(false)}
            />
          </PopoverContent>
        </AnchoredPopoverPortal>
      </AnchoredPopover>
    );

  // IconMarkups is mounted only while the list is open and at least one option has an icon, so a
  // closed select does not draw all its icons. It stands outside the popover because the panel way
  // needs the markup too.
  return (
    <>
      {tooltip ? (
        <Tooltip content={tooltip} side="bottom">
          <TooltipAnchor>{select}</TooltipAnchor>
        </Tooltip>
      ) : (
        select
      )}
      {isOpen && options.some(({ icon }) => icon) && (
        <IconMarkups options={options} onRead={setIconMarkups} />
      )}
    </>
  );
}
