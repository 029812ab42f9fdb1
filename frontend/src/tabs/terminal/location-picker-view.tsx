/*
 * Shows a search field above a list of places and opens the tab's terminal at the one chosen. The
 * picker holds the query, the filtered places and the selected index; typing, arrow keys and
 * pointer moves only call into it, and the observer draws the result. The keyboard stays in the
 * field throughout, so the rows never take focus and the selection is marked with `aria-selected`
 * alone.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import styled from "styled-components";
import type { LocationPicker } from "#shared/runtime/computers/terminal/location-picker.ts";
import {
  locationSublabel,
  pickerPlaceholder,
} from "#shared/runtime/computers/terminal/terminal-locations.ts";
import type { TerminalTab } from "#shared/runtime/computers/terminal/terminal-tab.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { SlashSearchInput } from "../../components/form/slash-search-input.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { pointerMoveGuard } from "../../composer/suggestions/pointer-move-guard.ts";
import { runtime } from "../../runtime.ts";
import { useTabKeyboard } from "../use-tab-keyboard.ts";
import { LocationIcon } from "./location-icon.tsx";

const Page = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  gap: ${spacing.lg}px;
  width: 100%;
  max-width: 600px;
  min-height: 0;
  margin: 0 auto;
  padding: max(24px, 12vh) 24px 24px;
`;

/**
 * Without a minimum height of 0 a flex item will not shrink below its content, and a long list
 * would push past the page instead of scrolling.
 */
const List = styled.div`
  min-height: 0;
  overflow-y: auto;
`;

/**
 * The selected look hangs on the same attribute that the scrolling effect below searches for, so
 * the two change together.
 */
const Row = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  padding: ${spacing.md}px ${spacing.lg}px;
  color: var(--text-secondary);
  ${smoothCorners("var(--radius-md)")}

  &[aria-selected="true"] {
    background: var(--fill-hover);
  }
`;

const IconBox = styled.span`
  display: grid;
  flex: none;
  place-content: center;
  width: 26px;
  height: 26px;
`;

/**
 * Lets the texts become narrower than their content, so that long labels are cut within the row
 * rather than widening it.
 */
const Texts = styled.span`
  display: grid;
  min-width: 0;
  font-size: 13px;
`;

const Label = styled.span`
  ${oneLine}
  color: var(--text-primary);
`;

const Sublabel = styled.span`
  ${oneLine}
  font-size: 12px;
`;

const Empty = styled.p`
  padding: 24px;
  color: var(--text-muted);
  text-align: center;
`;

interface LocationPickerViewProps {
  tab: TerminalTab;
  picker: LocationPicker;
}

/** Asks where a new terminal is to open. */
export const LocationPickerView = observer(function LocationPickerView(
  props: LocationPickerViewProps,
) {
  const { tab, picker } = props;
  const { filtered, query, selected, selectedIndex } = picker;
  const page = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLDivElement>(null);
  // State is used here for its initializer, which runs once per mount, so a single guard lasts
  // through all renders.
  const [hoverOf] = useState(() => pointerMoveGuard((index) => picker.select(index)));
  // Enter passes nothing and takes the selected place, a click passes its own. With an empty list
  // nothing is selected and the call does nothing.
  const choose = (location = selected) => location && void tab.choose(location);

  const { panes } = runtime;
  // Being visible is not enough, as several panes can show a tab at once; the pane must also be
  // the active one.
  const isActive = panes.isTabShown(tab.id) && panes.isActivePaneTab(tab.id);
  // A tab that a start brings back leaves the keyboard with the message box, and once a place is chosen with its shell.
  useTabKeyboard(tab.id, isActive && !tab.isOpening, () =>
    page.current?.querySelector("input")?.focus(),
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: these say when another row is selected
  useLayoutEffect(() => {
    // Runs after the rows are in the document and before they are painted. With "nearest" the list
    // moves only if the selected row is not fully in view.
    list.current?.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" });
  }, [selectedIndex, filtered.length]);

  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes text, Enter and the arrows belong to it, and Enter would
    // otherwise choose a place halfway through a word.
    if (isComposingKey(event.nativeEvent)) return;
    // The index is passed on without a check: from the first row ArrowUp gives -1, and from the
    // last of 5 rows ArrowDown gives 5. What happens at the ends is up to the picker.
    if (event.key === "ArrowDown") picker.select(selectedIndex + 1);
    else if (event.key === "ArrowUp") picker.select(selectedIndex - 1);
    else if (event.key === "Enter") choose();
    else return;
    // Reached only by the three keys handled above. Without it the arrows would also move the
    // caret in the field; all other keys return early and keep their usual effect.
    event.preventDefault();
  };

  return (
    <Page ref={page}>
      <SlashSearchInput
        value={query}
        placeholder={pickerPlaceholder(selected)}
        icon={<LocationIcon location={selected} appSize={22} size={18} />}
        onChange={(text) => picker.setQuery(text)}
        onKeyDown={onKeyDown}
      />
      <List ref={list} role="listbox" aria-label={t`Places`}>
        {filtered.map((location, index) => (
          <Row
            key={location.key}
            role="option"
            aria-selected={index === selectedIndex}
            onMouseMove={hoverOf(index)}
            onClick={() => choose(location)}
          >
            <IconBox>
              <LocationIcon location={location} appSize={26} size={20} />
            </IconBox>
            <Texts>
              <Label>{location.label}</Label>
              <Sublabel>{locationSublabel(location)}</Sublabel>
            </Texts>
          </Row>
        ))}
        {filtered.length === 0 && <Empty>{t`No computers available`}</Empty>}
      </List>
    </Page>
  );
});
