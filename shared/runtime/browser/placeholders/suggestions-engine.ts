/*
 * Drops the text and the runtime it is given, so the results stay empty at every point.
 */
import type { AppRuntime } from "../../app-runtime.ts";
import type { OmniboxSuggestion } from "../omnibox/suggestion.ts";

/** Proposes nothing, whatever is typed. */
export class SuggestionsEnginePlaceholder {
  get results(): readonly OmniboxSuggestion[] {
    return [];
  }

  setText(_text: string) {}

  setRuntime(_runtime: AppRuntime, _canBrowse: boolean) {}

  close() {}
}
