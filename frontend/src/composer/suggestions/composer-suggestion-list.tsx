/*
 * Draws a composer's suggestions as a listbox whose selection belongs to the caller. The index
 * comes in as a prop, and pointer moves and presses go back out through callbacks, so keys and
 * mouse share one selection. A hidden status text beside the list speaks the selected entry, since
 * the focus stays in the composer. Each row takes its icon and accent colour from the kind of its
 * suggestion.
 */
import { t } from "@lingui/core/macro";
import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { EqualsIcon } from "@phosphor-icons/react/Equals";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import { useLayoutEffect, useRef, useState } from "react";
import styled from "styled-components";
import {
  type OmniboxSuggestion,
  type SuggestionKind,
  suggestionIconKind,
  suggestionKey,
  suggestionNavigateUrl,
  suggestionSpeech,
  suggestionSubtitle,
} from "#shared/runtime/browser/omnibox/suggestion.ts";
import { Favicon } from "../../components/icon/favicon.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import { Unseen } from "../../components/unseen.ts";
import { composerRadius, composerSurface } from "../box/box-style.ts";
import { pointerMoveGuard } from "./pointer-move-guard.ts";

/**
 * The list reaches one corner radius down behind the composer, so no gap shows at the box's
 * rounded top corners. The bottom padding adds the same radius again to keep rows out of the
 * covered strip. The reversed column puts index 0 at the bottom, next to the box.
 */
const List = styled.div`
  ${composerSurface}
  ${smoothCorners(`${composerRadius}px ${composerRadius}px 0 0`)}
  position: absolute;
  inset: auto 0 calc(100% - ${composerRadius}px);
  display: flex;
  flex-direction: column-reverse;
  gap: ${spacing.xs}px;
  padding: ${spacing.md}px ${spacing.md}px ${composerRadius + spacing.md}px;
  border-bottom: 0;
`;

const Row = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  height: 44px;
  padding: 0 ${spacing.md}px;
  font-size: 14px;
  ${smoothCorners("24px")}

  &[aria-selected="true"] {
    background: var(--fill-hover);
  }
`;

const IconBox = styled.span`
  display: grid;
  flex: none;
  place-content: center;
  width: 20px;
`;

const Texts = styled.span`
  ${oneLine}
  color: var(--text-secondary);
`;

const Muted = styled.span`
  color: var(--text-muted);
`;

const Letters = styled.b`
  color: var(--accent);
  font-size: 11px;
`;

/**
 * The Record type makes a new suggestion kind fail to compile until it has a colour here.
 */
const accents: Record<SuggestionKind, string> = {
  history: "var(--text-muted)",
  bookmark: "var(--text-muted)",
  answer: "var(--success)",
  "ask-ai": "var(--purple)",
  search: "var(--blue)",
  "go-to-url": "var(--blue)",
  "chrome-extension": "var(--blue)",
  thread: "var(--blue)",
};

const glyphs = {
  search: MagnifyingGlassIcon,
  equals: EqualsIcon,
  puzzle: PuzzlePieceIcon,
  chat: ChatCircleIcon,
};

interface ComposerSuggestionListProps {
  suggestions: readonly OmniboxSuggestion[];
  selectedIndex: number;
  onSelect(suggestion: OmniboxSuggestion): void;
  onHoverIndex(index: number): void;
}

/**
 * Grows upwards out of a composer, with the first suggestion next to it. It stands before that box, in a
 * positioned element of the box's size.
 */
export function ComposerSuggestionList(props: ComposerSuggestionListProps) {
  // An index outside the list, such as -1, gives undefined: no row is marked and the status stays
  // empty.
  const selected = props.suggestions[props.selectedIndex];
  if (props.suggestions.length === 0) return null;
  return (
    <>
      <OpenList {...props} />
      <Unseen role="status">{selected && suggestionSpeech(selected)}</Unseen>
    </>
  );
}

function OpenList(props: ComposerSuggestionListProps) {
  const { suggestions, selectedIndex, onSelect } = props;
  // Holds the newest callback, because the guard below is created once and would otherwise keep
  // calling the one from the first render.
  const onHoverIndex = useRef(props.onHoverIndex);
  useLayoutEffect(() => {
    onHoverIndex.current = props.onHoverIndex;
  });
  // Kept in state so that the last pointer position outlasts renders and is shared by all rows.
  // The first move, say at (10, 20), is only recorded; a repeat at (10, 20) is ignored; (11, 20)
  // reports the row. An emptied list unmounts this component, so the next one starts without a
  // position.
  const [onMoveOver] = useState(() => pointerMoveGuard((index) => onHoverIndex.current(index)));

  return (
    // The composer keeps the keyboard and its caret.
    <List
      role="listbox"
      aria-label={t`Suggestions`}
      onMouseDown={(event) => event.preventDefault()}
    >
      {suggestions.map((entry, index) => {
        const accent = { color: accents[entry.kind] };
        const subtitle = suggestionSubtitle(entry);
        return (
          <Row
            key={`${entry.kind}-${suggestionKey(entry)}`}
            role="option"
            aria-selected={index === selectedIndex}
            onMouseMove={onMoveOver(index)}
            onMouseDown={() => onSelect(entry)}
          >
            <IconBox aria-hidden="true" style={accent}>
              <SuggestionIcon entry={entry} />
            </IconBox>
            <Texts>
              {entry.label}
              {subtitle && <span style={accent}> – </span>}
              <Muted>{subtitle}</Muted>
            </Texts>
          </Row>
        );
      })}
    </List>
  );
}

export function SuggestionIcon({ entry }: { entry: OmniboxSuggestion }) {
  // "ai" and "site" must be handled before the lookup below, as `glyphs` has no entry for them.
  const kind = suggestionIconKind(entry);
  if (kind === "ai") return <Letters>AI</Letters>;
  if (kind === "site") {
    const url = suggestionNavigateUrl(entry) ?? "";
    return <Favicon url={url} faviconUrl={entry.faviconUrl} fallbackSize={16} />;
  }
  const Glyph = glyphs[kind];
  return <Glyph size={16} weight="bold" />;
}
