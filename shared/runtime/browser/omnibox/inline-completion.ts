import { compactUrl, type OmniboxSuggestion, suggestionNavigateUrl } from "./suggestion.ts";

/** The grey rest of a suggestion, drawn after the typed text. */
export interface InlineCompletion {
  /** Typed text, completion and detail together. */
  composedValue: string;
  selectionStart: number;
  selectionEnd: number;
  /** What the field holds once the completion is taken. */
  acceptedText: string;
  completionTail: string;
  detailTail: string;
}

const INLINE_COMPLETION_KINDS = ["history", "bookmark", "go-to-url", "search", "thread"];

export function inlineCompletionFor(
  typed: string,
  suggestion: OmniboxSuggestion | null,
): InlineCompletion | null {
  if (!typed || !suggestion || !INLINE_COMPLETION_KINDS.includes(suggestion.kind)) return null;
  const { kind, label } = suggestion;
  const url = kind === "search" ? null : suggestionNavigateUrl(suggestion);
  const source = url ? compactUrl(url) : label;
  const completionTail = source.slice(typed.length);
  if (!completionTail || !source.toLowerCase().startsWith(typed.toLowerCase())) return null;
  const acceptedText = typed + completionTail;
  const detailTail = kind === "history" || kind === "bookmark" ? ` - ${label}` : "";
  const composedValue = acceptedText + detailTail;
  const selection = { selectionStart: typed.length, selectionEnd: composedValue.length };
  return { composedValue, ...selection, acceptedText, completionTail, detailTail };
}

/** A row that came late from the network completes the text only once it is chosen. */
export function resolveInlineCompletion(
  typed: string,
  selectedIndex: number,
  selected: OmniboxSuggestion | null,
  suggestions: readonly OmniboxSuggestion[],
): InlineCompletion | null {
  const others = selectedIndex < 0 ? suggestions.filter(({ instant }) => instant !== false) : [];
  return [selected, ...others].map((row) => inlineCompletionFor(typed, row)).find(Boolean) ?? null;
}

export function ghostPartsOf(completion: InlineCompletion | null) {
  return completion && { completion: completion.completionTail, detail: completion.detailTail };
}

/** The first Backspace takes the completion away, and no character. */
export function ghostBackspace(dismissed: boolean, completion: InlineCompletion | null) {
  const consumed = !dismissed && completion !== null;
  return { dismissed: dismissed || consumed, consumed };
}

/** Deleting from the end keeps the completion away; any other edit brings it back. */
export function trackGhostDismissal(dismissed: boolean, previousText: string, text: string) {
  return {
    dismissed: text === previousText ? dismissed : previousText.startsWith(text),
    trackText: text,
  };
}
