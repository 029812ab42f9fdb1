import { t } from "@lingui/core/macro";
import { type KeyboardEvent, type MouseEvent, useId, useLayoutEffect, useRef } from "react";
import styled, { css } from "styled-components";
import { formatShortcutDisplay } from "#shared/runtime/ground/shortcuts/shortcut-display.ts";
import {
  isComposingKey,
  normalizeShortcutKey,
  shortcutKeyFromEvent,
} from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import type { PaletteEvent, PaletteViewModel } from "#shared/types/palette.ts";
import { UnseenDialogTitle } from "../../components/modal/dialog-speech.tsx";
import { fadeIn } from "../../components/tokens/fade-in.ts";
import { useTypedText } from "../account-gate/use-typed-text.ts";
import { PaletteRow } from "./palette-row.tsx";
import { SearchRow } from "./search-row.tsx";

const toggleKey = "mod+k";

const Title = styled.h2`
  padding: 12px 16px;
  border-bottom: 1px solid var(--border);
  font-size: 13px;
  font-weight: 600;
`;

const Hint = styled.span`
  font-size: 11px;
  pointer-events: none;
`;

const Notes = styled.div`
  padding-inline: 6px;

  &:not(:empty) {
    padding-top: 6px;
  }
`;

const List = styled.div`
  max-height: 390px;
  padding: 6px;
  overflow-y: auto;
`;

const Note = styled.p`
  padding: 6px 10px;
  color: var(--text-muted);
  overflow-wrap: anywhere;
`;

const EmptyNote = styled(Note)<{ $mayBeEarly: boolean }>`
  padding-block: 24px;
  text-align: center;
  ${({ $mayBeEarly }) => $mayBeEarly && css`animation: ${fadeIn} 150ms 200ms backwards;`}
`;

interface CommandPaletteProps extends PaletteViewModel {
  onAction(event: PaletteEvent): void;
  onDismiss(): void;
}

/** The keyboard stays in the query line. */
const keepFocus = (event: MouseEvent) => event.preventDefault();

/** The query line and the list of the palette, in all of its modes. */
export function CommandPalette(props: CommandPaletteProps) {
  const { query, results, selectedIndex, onAction } = props;
  const listId = useId();
  const listRef = useRef<HTMLDivElement>(null);
  /** The pointer's choice is in view already, and scrolling would pull another row under it. */
  const isPointing = useRef(false);
  const pointerAt = useRef<string | null>(null);
  /** Where the arrow keys have led, until the selection is there. More may be found before that. */
  const aimedIndex = useRef<number | null>(null);
  const [text, type] = useTypedText(query, (value) => {
    isPointing.current = false;
    aimedIndex.current = null;
    onAction({ type: "query", value });
  });
  const selectedId = results[selectedIndex]?.id ?? null;
  const elementIdOf = (rowId: string) => `${listId}${encodeURIComponent(rowId)}`;

  // biome-ignore lint/correctness/useExhaustiveDependencies: these say when the selection has moved
  useLayoutEffect(() => {
    const list = listRef.current;
    if (isPointing.current || !list) return;
    if (selectedIndex === 0) list.scrollTop = 0;
    else list.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" });
  }, [selectedIndex, query]);

  useLayoutEffect(() => {
    const aimed = aimedIndex.current;
    if (aimed === selectedIndex || !results[aimed ?? -1]) aimedIndex.current = null;
  }, [selectedIndex, results]);

  const onKeyDown = (event: KeyboardEvent) => {
    const { key, nativeEvent } = event;
    const index = aimedIndex.current ?? selectedIndex;
    if (isComposingKey(nativeEvent)) return;
    if (key === "Backspace" && !text) return onAction({ type: "back" });
    if (key === "ArrowDown" || key === "ArrowUp") {
      isPointing.current = false;
      const next = index + (key === "ArrowDown" ? 1 : -1);
      if (results[next]) aimedIndex.current = next;
      onAction({ type: key === "ArrowDown" ? "move-down" : "move-up" });
    } else if (key === "Enter") {
      const row = results[index];
      if (text !== query) onAction({ type: "run", query: text });
      else if (row) onAction({ type: "select", index, id: row.id });
    } else if (shortcutKeyFromEvent(nativeEvent) === normalizeShortcutKey(toggleKey)) {
      props.onDismiss();
    } else return;
    event.preventDefault();
  };

  const point = (type: "hover" | "select", { target }: MouseEvent) => {
    const id = (target as Element).closest<HTMLElement>("[data-row-id]")?.dataset.rowId;
    if (!id || (type === "hover" && id === selectedId)) return;
    isPointing.current = true;
    aimedIndex.current = null;
    onAction({ type, id, index: results.findIndex((row) => row.id === id) });
  };

  // A row that comes to lie under a resting pointer does not take the selection.
  const onMouseMove = (event: MouseEvent) => {
    const before = pointerAt.current;
    pointerAt.current = `${event.clientX} ${event.clientY}`;
    if (before !== null && before !== pointerAt.current) point("hover", event);
  };

  return (
    <>
      <UnseenDialogTitle>{props.pickerTitle ?? t`Actions`}</UnseenDialogTitle>
      {props.pickerTitle && (
        <Title aria-hidden onMouseDown={keepFocus}>
          {props.pickerTitle}
        </Title>
      )}
      <SearchRow
        role="combobox"
        aria-expanded
        aria-controls={listId}
        aria-activedescendant={selectedId ? elementIdOf(selectedId) : undefined}
        placeholder={props.placeholder}
        value={text}
        onChange={(event) => type(event.target.value)}
        onKeyDown={onKeyDown}
      >
        {!props.isPicker && <Hint>{formatShortcutDisplay(toggleKey)}</Hint>}
      </SearchRow>
      <Notes role="status" onMouseDown={keepFocus}>
        {props.contentSearchStatus && <Note>{props.contentSearchStatus}</Note>}
        {/* Files and threads come a moment after the query, most often before it would show. */}
        {props.emptyMessage && (
          <EmptyNote $mayBeEarly={query !== ""}>{props.emptyMessage}</EmptyNote>
        )}
      </Notes>
      {/* It scrolls itself, as the keys in the query line lead through it. */}
      <List
        ref={listRef}
        id={listId}
        role="listbox"
        aria-label={props.pickerTitle ?? t`Results`}
        tabIndex={-1}
        onMouseDown={keepFocus}
        onMouseMove={onMouseMove}
        onClick={(event) => point("select", event)}
      >
        {results.map((row) => (
          <PaletteRow
            key={row.id}
            row={row}
            elementId={elementIdOf(row.id)}
            isSelected={row.id === selectedId}
          />
        ))}
      </List>
    </>
  );
}
