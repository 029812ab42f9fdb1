import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type KeyboardEvent, useLayoutEffect, useRef } from "react";
import { flushSync } from "react-dom";
import styled from "styled-components";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { useShortcut } from "../../../../components/shortcut/use-shortcut.ts";
import { fontSizes, spacing } from "../../../../components/tokens/sizes.ts";
import { runtime } from "../../../../runtime.ts";
import { useSuggestionsPanel } from "./suggestions-panel.ts";

const Field = styled.input`
  flex: 1;
  min-width: 0;
  height: 30px;
  padding: 0 ${spacing.lg}px;
  border: none;
  border-radius: 15px;
  background: var(--fill-hover);
  color: var(--text);
  font: inherit;
  font-size: ${fontSizes.body}px;
`;

interface AddressBoxProps {
  tab: BrowserTab;
  /** The page gets the keyboard, and may still be on its way. */
  onLeave(): void;
}

/** The address field with what belongs to it. */
export const AddressBox = observer(function AddressBox({ tab, onLeave }: AddressBoxProps) {
  const { browserTabId, inputUrl, addressBarFocused } = tab;
  const { browser } = runtime;
  const field = useRef<HTMLInputElement>(null);
  // Before the next letter, which would go to what had the keyboard last.
  useLayoutEffect(() => {
    const { current: input } = field;
    if (!addressBarFocused || !input || input === document.activeElement) return;
    input.focus();
    // What was typed before the field was there goes on.
    if (tab.isAddressTyped) input.setSelectionRange(input.value.length, input.value.length);
  }, [addressBarFocused, tab]);

  useSuggestionsPanel(tab, field);

  const enter = () => {
    if (!runtime.panes.isActivePaneTab(tab.id)) return false;
    field.current?.focus({ preventScroll: true });
    field.current?.select();
    return true;
  };
  useShortcut("mod+l", enter, { global: true, name: t`Focus address bar` }, [tab]);

  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter") {
      void tab.openSuggestion();
      onLeave();
    } else if (event.key === "Escape") {
      leaveOrReset(event.currentTarget);
    }
  };
  const leaveOrReset = (input: HTMLInputElement) => {
    if (tab.isAddressTyped) {
      flushSync(() => tab.resetAddress());
      input.select();
    } else {
      onLeave();
      browser.focusPage(browserTabId);
    }
  };

  return (
    <Field
      ref={field}
      aria-label={t`Address`}
      value={inputUrl}
      spellCheck={false}
      onChange={({ target }) => tab.updateAddressInput(target.value)}
      onFocus={({ target }) => {
        tab.beginSuggestions();
        tab.setAddressBarFocused(true);
        // The next letter would replace what was typed before the keyboard came here.
        if (!tab.isAddressTyped) target.select();
      }}
      onBlur={() => tab.setAddressBarFocused(false)}
      onKeyDown={onKeyDown}
    />
  );
});
