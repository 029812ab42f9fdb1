import { t } from "@lingui/core/macro";
import { type KeyboardEvent, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import type { TerminalTab } from "#shared/runtime/computers/terminal/terminal-tab.ts";
import { useTabKeyboard } from "../use-tab-keyboard.ts";

const Unseen = styled.textarea`
  position: absolute;
  width: 1px;
  height: 1px;
  opacity: 0;
  pointer-events: none;
`;

interface EarlyKeysProps {
  tab: TerminalTab;
  onFocusChange(hasFocus: boolean): void;
}

/** Takes what is typed between the choice of a place and the shell: else the message box would get commands. */
export function EarlyKeys({ tab, onFocusChange }: EarlyKeysProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  useTabKeyboard(tab.id, true, () => {
    // An emulator in view keeps what is typed for its next shell too, and would not get the keyboard back.
    const shell = "[data-own-keys=shell][aria-hidden=false]:focus-within";
    if (!field.current?.parentElement?.querySelector(shell)) field.current?.focus();
  });

  const end = (element: HTMLTextAreaElement) => {
    onFocusChange(false);
    const typed = element.value.replaceAll("\n", "\r");
    element.value = "";
    if (typed) tab.input(typed);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: as it goes, which tells of no blur
  useLayoutEffect(() => {
    const element = field.current;
    return () => {
      if (element) end(element);
    };
  }, []);

  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (event.key !== "Tab" || event.ctrlKey || event.shiftKey) return;
    event.preventDefault();
    const { selectionStart, selectionEnd } = event.currentTarget;
    event.currentTarget.setRangeText("\t", selectionStart, selectionEnd, "end");
  };

  return (
    <Unseen
      ref={field}
      aria-label={t`Terminal input`}
      data-allow-shell-tab-focus="true"
      autoCapitalize="off"
      autoCorrect="off"
      spellCheck={false}
      onFocus={() => onFocusChange(true)}
      onBlur={(event) => end(event.currentTarget)}
      onKeyDown={onKeyDown}
    />
  );
}
