/*
 * Draws the suggestions below an address field and reports a pressed row through onAction. It
 * keeps no state and handles no keys: the selected row comes in as selectedIndex, and the rows
 * follow the order of the suggestions. Shared helpers derive each row's key, subtitle and icon
 * kind, and SuggestionIcon turns that kind into a favicon or a glyph. A press sends the suggestion
 * object and not its index, so it stays right if the list has changed meanwhile.
 */
import { t } from "@lingui/core/macro";
import { ChatCircleIcon } from "@phosphor-icons/react/ChatCircle";
import { EqualsIcon } from "@phosphor-icons/react/Equals";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import type { MouseEvent } from "react";
import styled from "styled-components";
import {
  type OmniboxSuggestion,
  suggestionIconKind,
  suggestionKey,
  suggestionNavigateUrl,
  suggestionSubtitle,
} from "#shared/runtime/browser/omnibox/suggestion.ts";
import type { PanelAction } from "#shared/types/overlay.ts";
import { Favicon } from "../../components/icon/favicon.tsx";
import { raised } from "../../components/tokens/colors.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { suggestionRowHeight } from "./suggestion-size.ts";

export interface OmniboxSuggestionsProps {
  /**
   * Compared with the index of each row, so a number outside the list, such as -1, marks none.
   */
  selectedIndex: number;
  suggestions: readonly OmniboxSuggestion[];
  /** Of the address field, whose lower part the list seems to be. */
  panelBg?: string;
}

export type SuggestionPressed = PanelAction & {
  type: "select";
  /** The row itself: by now its place may be another's. */
  suggestion: OmniboxSuggestion;
};

/**
 * Without a top border and top corners it joins onto whatever stands above it. The background
 * falls back to the raised colour when the custom property is not set.
 */
const List = styled.div`
  box-sizing: border-box;
  width: 100%;
  overflow: clip;
  border: 1px solid var(--border-strong);
  border-top: 0;
  border-radius: 0 0 9px 9px;
  background: var(--browser-omnibox-panel-bg, ${raised("--bg-elevated")});
  font-size: ${fontSizes.body}px;
`;

const Row = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  height: ${suggestionRowHeight}px;
  padding: 0 ${spacing.lg}px 0 9px;
  color: var(--text-primary);

  &:hover,
  &[aria-selected="true"] {
    background: var(--fill-hover);
  }
`;

const IconCell = styled.span`
  display: grid;
  flex: none;
  place-items: center;
  width: 18px;
  color: var(--text-secondary);
`;

const Text = styled.span`
  ${oneLine}

  small {
    color: var(--text-muted);
    font-size: inherit;
  }
`;

/** What the address field proposes. The field keeps the keyboard, and moves the selection. */
export function OmniboxSuggestions({
  onAction,
  panelBg,
  selectedIndex,
  suggestions,
}: OmniboxSuggestionsProps & PanelContentProps) {
  // Called during rendering with the row's suggestion, it returns the handler for that row. It has
  // to run on mouse down, since that is when the browser would move the focus; a click comes too
  // late to prevent it.
  const press = (suggestion: OmniboxSuggestion) => (event: MouseEvent) => {
    // Else the field would lose the keyboard.
    event.preventDefault();
    const action: SuggestionPressed = { type: "select", suggestion };
    // The other mouse buttons are held back from taking the focus as well, but select nothing.
    if (event.button === 0) onAction(action);
  };
  // The cast is there because React's style type knows no custom properties. An undefined panelBg
  // leaves the property out, which brings in the fallback in List.
  return (
    <List
      role="listbox"
      aria-label={t`Suggestions`}
      style={{ "--browser-omnibox-panel-bg": panelBg } as object}
    >
      {suggestions.map((suggestion, index) => {
        // An empty subtitle also drops the dash before it.
        const subtitle = suggestionSubtitle(suggestion);
        return (
          <Row
            key={`${suggestion.kind}-${suggestionKey(suggestion)}`}
            role="option"
            aria-selected={index === selectedIndex}
            onMouseDown={press(suggestion)}
          >
            <IconCell aria-hidden>
              <SuggestionIcon suggestion={suggestion} />
            </IconCell>
            <Text>
              {suggestion.label}
              {subtitle && <small> - {subtitle}</small>}
            </Text>
          </Row>
        );
      })}
    </List>
  );
}

/**
 * The elements are made once and shared by the rows. SuggestionIcon looks them up by kind, so each
 * kind that suggestionIconKind can return needs an entry.
 */
const glyphs = {
  search: <MagnifyingGlassIcon size={16} />,
  equals: <EqualsIcon size={16} />,
  puzzle: <PuzzlePieceIcon size={16} />,
  ai: <GlobeIcon size={16} />,
  chat: <ChatCircleIcon size={16} />,
  site: <GlobeIcon size={16} />,
};

/** A site of which only the name is being typed is not asked for its sign. */
function SuggestionIcon({ suggestion }: { suggestion: OmniboxSuggestion }) {
  const kind = suggestionIconKind(suggestion);
  const url = suggestionNavigateUrl(suggestion);
  const { faviconUrl } = suggestion;
  // All three must hold for a favicon. A "site" without a faviconUrl, for example, gets the globe
  // from glyphs.
  const isKnownSite = kind === "site" && url && faviconUrl;
  return isKnownSite ? <Favicon url={url} faviconUrl={faviconUrl} /> : glyphs[kind];
}
