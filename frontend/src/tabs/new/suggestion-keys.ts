/*
 * Lets the keyboard drive the suggestions of a composer in two ways. A function takes single key
 * events and answers whether they are used up, so its caller can go on with the rest; a hook
 * catches Tab on the whole window while there are rows. Both only call the suggestion store, which
 * keeps the selection.
 */
import { useEffect } from "react";
import { matchesHotkey } from "#shared/runtime/browser/omnibox/suggestion-actions.ts";
import type { NewTabComposer } from "#shared/runtime/workspace/new-tab/new-tab-composer.ts";
import type { NewTabSuggestions } from "#shared/runtime/workspace/new-tab/new-tab-suggestions.ts";

/** Answers whether the suggestions took a key of the composer. Their list grows upwards. */
export function answerSuggestionKey(suggestions: NewTabSuggestions, event: KeyboardEvent): boolean {
  const { key } = event;
  const selected = suggestions.selectedUnifiedSuggestion;
  if (!selected) return false;
  if (key === "Backspace") return suggestions.handleInlineGhostBackspace();
  if (key === "ArrowRight" && suggestions.inlineCompletion) {
    return suggestions.acceptInlineCompletion();
  }
  // Asked before the arrows, so an action whose hotkey is an arrow chord wins over moving the
  // selection.
  const action = selected.actions?.find(({ hotkey }) => matchesHotkey(event, hotkey));
  if (action) return suggestions.runSuggestionAction(selected, action.id);
  if (key !== "ArrowUp" && key !== "ArrowDown") return false;
  suggestions.moveSuggestion(key === "ArrowUp" ? 1 : -1);
  return true;
}

/** While there are rows, Tab goes through them, wherever the keyboard is. For an observer. */
export function useTabThroughSuggestions({ suggestions, tab }: NewTabComposer) {
  const list = suggestions.count > 0 && tab.runtime.panes.getTabStoreByTabId(tab.id);
  // A tab for which no store of a pane is found counts as on; otherwise it must be the active one
  // there.
  const isOn = suggestions.count > 0 && (!list || list.activeTabId === tab.id);
  useEffect(() => {
    if (!isOn) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== "Tab" || event.metaKey || event.ctrlKey || event.altKey) return;
      event.preventDefault();
      event.stopPropagation();
      suggestions.cycleSuggestion(event.shiftKey ? 1 : -1);
    };
    // Capturing on the window comes before the handlers of elements, so stopping the event keeps
    // Tab from them. The removal needs the same `true` to find this listener.
    window.addEventListener("keydown", onKeyDown, true);
    return () => window.removeEventListener("keydown", onKeyDown, true);
  }, [isOn, suggestions]);
}
