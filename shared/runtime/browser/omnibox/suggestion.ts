import { t } from "@lingui/core/macro";
import { joinList } from "../../../locale/lists.ts";
import { parseUrl } from "../../../url/own-addresses.ts";

const iconKinds = {
  history: "site",
  bookmark: "site",
  "go-to-url": "site",
  search: "search",
  answer: "equals",
  "chrome-extension": "puzzle",
  "ask-ai": "ai",
  thread: "chat",
} as const;

/** No list has more rows. */
export const MAX_SUGGESTIONS = 8;

export type SuggestionKind = keyof typeof iconKinds;

/** What choosing a suggestion does. */
export type SuggestionPrimary =
  | { type: "navigate"; url: string }
  | { type: "ask-ai"; prompt: string }
  | { type: "open-thread"; threadId: string; title: string }
  | { type: "copy"; text: string };

/** One row of what an address field or a new tab proposes for the typed text. */
export interface OmniboxSuggestion {
  kind: SuggestionKind;
  label: string;
  subtitle?: string;
  faviconUrl?: string;
  primary: SuggestionPrimary;
  /** What else a key does with the row. */
  actions?: { id: string; text: string; hotkey: string; label: string }[];
  /** What Enter takes unless another row is chosen. */
  isDefault?: boolean;
  /** False for a row that came late, as from the network. */
  instant?: boolean;
}

export function suggestionIconKind({ kind }: OmniboxSuggestion) {
  return iconKinds[kind];
}

export function suggestionNavigateUrl({ primary }: OmniboxSuggestion): string | null {
  return primary.type === "navigate" ? primary.url : null;
}

export function suggestionSubtitle(suggestion: OmniboxSuggestion): string {
  const url = suggestionIconKind(suggestion) === "site" && suggestionNavigateUrl(suggestion);
  return suggestion.subtitle ?? (url ? compactUrl(url) : "");
}

/** What a screen reader says of it while it is the one that Enter takes. */
export function suggestionSpeech(suggestion: OmniboxSuggestion): string {
  const subtitle = suggestion.kind === "search" ? t`Search` : suggestionSubtitle(suggestion);
  return joinList([suggestion.label, subtitle].filter(Boolean));
}

export function suggestionKey({ primary }: OmniboxSuggestion): string {
  switch (primary.type) {
    case "navigate":
      return primary.url;
    case "open-thread":
      return primary.threadId;
    case "ask-ai":
      return `ask-ai:${primary.prompt}`;
    case "copy":
      return `copy:${primary.text}`;
  }
}

/** Host and path of an address, as a person would say them. */
export function compactUrl(url: string): string {
  const parsed = parseUrl(url);
  if (!parsed) return url;
  return parsed.host.replace(/^www\./, "") + (parsed.pathname === "/" ? "" : parsed.pathname);
}
