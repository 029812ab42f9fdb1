import { t } from "@lingui/core/macro";
import { autorun } from "mobx";
import { observer } from "mobx-react-lite";
import {
  type FocusEvent,
  type KeyboardEvent,
  type MouseEvent,
  useLayoutEffect,
  useRef,
} from "react";
import styled from "styled-components";
import { suggestionSpeech } from "#shared/runtime/browser/omnibox/suggestion.ts";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { leaveFocus } from "#shared/runtime/ground/page/focus.ts";
import { Unseen } from "../../../../components/unseen.ts";
import { runtime } from "../../../../runtime.ts";
import { actOnAddressKey, hasSelection, setCaretToEnd } from "./address-keys.ts";
import { GreyCompletion } from "./grey-completion.tsx";

const Room = styled.div`
  position: relative;
  flex: 1;
  min-width: 0;
  height: 100%;
  margin-left: 3px;
  overflow: clip;
  font-size: var(--omnibox-font-size);
  line-height: var(--omnibox-line-height);
`;

const Input = styled.input`
  display: block;
  width: 100%;
  height: 100%;
  padding: 0;
  border: none;
  background: none;
  color: var(--text-primary);
  font-size: inherit;
  line-height: inherit;
  text-overflow: ellipsis;

  &::placeholder {
    color: var(--text-muted);
  }
`;

interface AddressFieldProps {
  tab: BrowserTab;
  /** The page gets the keyboard, and may still be on its way. */
  onLeave(): void;
}

/**
 * Takes addresses, searches and sums. It writes its text by itself: no view is drawn for a letter, and the whole address
 * is there as soon as the keyboard is.
 */
export const AddressField = observer(function AddressField({ tab, onLeave }: AddressFieldProps) {
  const { addressBarFocused } = tab;
  const isShown = runtime.panes.isTabShown(tab.id);
  const field = useRef<HTMLInputElement>(null);
  /** The press that brings the keyboard here may go on to select a part of the text; else all is selected. */
  const isPressedInto = useRef(false);

  useLayoutEffect(() => {
    const { current: input } = field;
    return autorun(() => {
      const { addressText } = tab;
      if (!input || input.value === addressText) return;
      const isSelected = isAllSelected(input);
      input.value = addressText;
      // The page has gone on to another address, and the next letter still replaces all of it.
      if (isSelected && input === document.activeElement) input.select();
    });
  }, [tab]);

  // Before the next letter, which would go to what had the keyboard last.
  useLayoutEffect(() => {
    const { current: input } = field;
    if (addressBarFocused) tab.beginSuggestions();
    if (!input || addressBarFocused === (input === document.activeElement)) return;
    if (addressBarFocused) {
      input.focus({ preventScroll: true });
      // What was typed before the field was there goes on.
      if (tab.isAddressTyped) setCaretToEnd(input);
    } else if (document.hasFocus()) onLeave();
  }, [addressBarFocused, tab, onLeave]);

  useLayoutEffect(
    () => (isShown ? () => tab.setAddressBarFocused(false) : undefined),
    [isShown, tab],
  );

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (!actOnAddressKey(event, tab)) return;
    event.preventDefault();
    if (event.key !== "Enter" && event.key !== "Escape") return;
    // Nothing can be written in an empty page, and the next letter leads back here.
    if (event.key === "Escape" && tab.isEmptyPage) leaveFocus();
    else onLeave();
    if (event.key === "Escape") runtime.browser.focusPage(tab.browserTabId);
  };
  const onFocus = ({ currentTarget: input }: FocusEvent<HTMLInputElement>) => {
    const isSelected = isAllSelected(input);
    // A key of the page may bring the keyboard here for a moment, for something else.
    const { isUndecided } = runtime.shortcut.borrowedKeyboard;
    if (isUndecided && !tab.addressBarFocused && !isPressedInto.current) return;
    tab.setAddressBarFocused(true);
    if (isPressedInto.current) return;
    // The next letter would replace what was typed before the keyboard came here.
    if (isSelected || !tab.isAddressTyped) input.select();
  };
  const endPress = ({ currentTarget: input }: MouseEvent<HTMLInputElement>) => {
    if (isPressedInto.current && !hasSelection(input)) input.select();
    isPressedInto.current = false;
  };

  return (
    <Room>
      <Input
        ref={field}
        aria-label={t`Address`}
        placeholder={t`Search or enter URL`}
        spellCheck={false}
        autoComplete="off"
        onInput={({ currentTarget }) => tab.updateAddressInput(currentTarget.value)}
        onPointerDown={() => {
          isPressedInto.current = !tab.addressBarFocused;
        }}
        onClick={endPress}
        // What is pasted from the menu takes the place of what was typed before.
        onContextMenu={endPress}
        onFocus={onFocus}
        onBlur={() => {
          isPressedInto.current = false;
          tab.setAddressBarFocused(false);
        }}
        onKeyDown={onKeyDown}
      />
      <GreyCompletion tab={tab} />
      <SpokenSuggestion tab={tab} />
    </Room>
  );
});

/** The list itself may lie in a page of its own, and never has the keyboard. */
const SpokenSuggestion = observer(function SpokenSuggestion({ tab }: { tab: BrowserTab }) {
  const row = tab.omniboxOverlayData && tab.selectedUnifiedSuggestion;
  return <Unseen role="status">{row && suggestionSpeech(row)}</Unseen>;
});

function isAllSelected(input: HTMLInputElement): boolean {
  return input.selectionEnd === input.value.length && hasSelection(input);
}
