/*
 * Turns a picked omnibox suggestion into a plain description of what to do, without doing it.
 * `actionOfPrimary` makes the action, and `computerManagedAction` can then swap one that needs a
 * thread for one that does not.
 */
import { webSearchUrl } from "../../../url/web-search.ts";
import type { SuggestionKind, SuggestionPrimary } from "../../browser/omnibox/suggestion.ts";

export type NewTabSubmitAction =
  | { kind: "ask-ai"; message: string }
  | { kind: "open-url"; url: string; incognito: boolean }
  | { kind: "copy"; text: string }
  | { kind: "open-thread"; threadId: string; title: string }
  | { kind: "noop" };

export function actionOfPrimary(
  primary: SuggestionPrimary,
  incognito: boolean,
): NewTabSubmitAction {
  switch (primary.type) {
    case "ask-ai":
      return { kind: "ask-ai", message: primary.prompt };
    case "navigate":
      return { kind: "open-url", url: primary.url, incognito };
    case "copy":
      return { kind: "copy", text: primary.text };
    case "open-thread":
      return { kind: "open-thread", threadId: primary.threadId, title: primary.title };
  }
}

export function kindAllowedForComputer(kind: SuggestionKind): boolean {
  return kind !== "ask-ai" && kind !== "thread";
}

/** A computer has no threads: it searches the web for what a user would ask. */
export function computerManagedAction(
  action: NewTabSubmitAction,
  incognito: boolean,
  apiBaseUrl: string,
): NewTabSubmitAction {
  // Must come before the next check, which would hand the thread action back unchanged.
  if (action.kind === "open-thread") return { kind: "noop" };
  // An `open-url` passes with the incognito flag it already carries; the argument counts only for
  // the search built below.
  if (action.kind !== "ask-ai") return action;
  return { kind: "open-url", url: webSearchUrl(action.message, apiBaseUrl), incognito };
}
