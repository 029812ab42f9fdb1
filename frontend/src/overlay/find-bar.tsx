import { t } from "@lingui/core/macro";
import { CardsThreeIcon } from "@phosphor-icons/react/CardsThree";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CaretUpIcon } from "@phosphor-icons/react/CaretUp";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { XIcon } from "@phosphor-icons/react/X";
import {
  type ComponentProps,
  type KeyboardEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import styled from "styled-components";
import { commandKey, isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { type FindBarProps, findBarSize } from "#shared/types/find.ts";
import type { PanelAction } from "#shared/types/overlay.ts";
import { Spinner } from "../components/spinner/spinner.tsx";
import { raised } from "../components/tokens/colors.ts";
import { useTypedText } from "./account-gate/use-typed-text.ts";
import type { PanelContentProps } from "./panel-content.ts";

const Bar = styled.search`
  display: flex;
  align-items: center;
  gap: 4px;
  box-sizing: border-box;
  width: 100%;
  height: ${findBarSize.height}px;
  padding: 0 6px 0 10px;
  border: 1px solid var(--border-strong);
  border-radius: var(--radius-lg);
  background: ${raised("--popover-bg")};
  color: var(--text-muted);
  font-size: 12px;
  white-space: nowrap;

  input {
    flex: 1;
    min-width: 0;
    border: 0;
    outline: none;
    background: none;
    color: var(--text-primary);
    font: inherit;
    font-size: 13px;
  }
`;

const Glyphs = styled.span`
  display: grid;
  place-items: center;

  > * {
    grid-area: 1 / 1;
    transition: opacity 0.15s;
  }
`;

const Separator = styled.span`
  width: 1px;
  height: 16px;
  background: var(--border-strong);
`;

const Square = styled.button<{ $isMuted?: boolean }>`
  display: grid;
  flex: none;
  place-items: center;
  width: 24px;
  height: 24px;
  padding: 0;
  border: 0;
  border-radius: 6px;
  background: none;
  color: var(${({ $isMuted }) => ($isMuted ? "--text-muted" : "--text-primary")});
  font-size: 14px;

  &:enabled:hover {
    background: var(--border-strong);
  }

  &:disabled {
    color: var(--text-muted);
    opacity: 0.7;
  }
`;

/** The find bar of a tab. */
export function FindBar(props: FindBarProps & PanelContentProps) {
  const { opening, searching, canNavigate, extraActions, onAction } = props;
  const field = useRef<HTMLInputElement>(null);
  const [text, type] = useTypedText(props.query, (text) => onAction({ type: "setQuery", text }));
  const [firstOpening] = useState(opening);
  useLayoutEffect(() => {
    if (opening !== firstOpening) return selectAll(field.current);
    // Behind what was typed before the bar came, and in time for what the panels have kept for it.
    field.current?.focus();
    field.current?.setSelectionRange(Number.MAX_SAFE_INTEGER, Number.MAX_SAFE_INTEGER);
  }, [opening, firstOpening]);
  useEffect(() => {
    const onFindKey = (event: globalThis.KeyboardEvent) => {
      if (!(event.metaKey || event.ctrlKey) || commandKey(event).toLowerCase() !== "f") return;
      event.preventDefault();
      selectAll(field.current);
    };
    window.addEventListener("keydown", onFindKey, { capture: true });
    return () => window.removeEventListener("keydown", onFindKey, { capture: true });
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    const { key, shiftKey } = event;
    if (isComposingKey(event.nativeEvent)) return;
    if (key === "Escape") onAction({ type: "close" });
    else if (key === "Enter") onAction({ type: shiftKey ? "prev" : "next" });
    else return;
    event.preventDefault();
  };

  /** The pointer leaves the caret in the field; a click without one comes from the keyboard. */
  const button = (title: string, action: PanelAction): ComponentProps<"button"> => ({
    type: "button",
    title,
    "aria-label": title,
    onPointerDown: (event) => {
      event.preventDefault();
      if (event.button === 0) onAction(action);
    },
    onClick: (event) => event.detail === 0 && onAction(action),
  });

  return (
    <Bar>
      <Glyphs aria-hidden>
        <MagnifyingGlassIcon size={14} style={{ opacity: searching ? 0 : 1 }} />
        <Spinner size={14} style={{ opacity: searching ? 1 : 0 }} />
      </Glyphs>
      <input
        ref={field}
        aria-label={t`Find in page`}
        placeholder={t`Find in page`}
        spellCheck={false}
        value={text}
        onChange={(event) => type(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <output>{props.matchLabel}</output>
      {extraActions.length > 0 && <Separator />}
      {extraActions.map(({ id, kind, label, active }) => (
        <Square
          key={id}
          {...button(label, { type: "extra", id })}
          aria-pressed={kind === "toggle" ? active : undefined}
          $isMuted={kind !== "toggle" || !active}
        >
          <CardsThreeIcon />
        </Square>
      ))}
      <Separator />
      <Square {...button(t`Previous (Shift+Enter)`, { type: "prev" })} disabled={!canNavigate}>
        <CaretUpIcon />
      </Square>
      <Square {...button(t`Next (Enter)`, { type: "next" })} disabled={!canNavigate}>
        <CaretDownIcon />
      </Square>
      <Square {...button(t`Close (Escape)`, { type: "close" })}>
        <XIcon />
      </Square>
    </Bar>
  );
}

function selectAll(field: HTMLInputElement | null) {
  field?.focus();
  field?.select();
}
