/*
 * Makes rows of the chats that the runtime finds for the text, scored against the best. It does
 * not ask for browsing, so its rows stay where web pages cannot be opened.
 */
import { computed } from "mobx";
import { foldLetters } from "../../../../fold-letters.ts";
import type { SuggestionCandidate } from "../rank-suggestions.ts";
import type { TypedQuery } from "../typed-query.ts";
import { completedRow, scoredAgainstBest } from "./source-scores.ts";

const suggestedThreads = 5;

/** The user's chats. The start of a title leads to that chat. */
export class ThreadProducer {
  constructor(private readonly typed: TypedQuery) {}

  @computed get results(): SuggestionCandidate[] {
    const { address, runtime, text } = this.typed;
    const threads = runtime?.thread.list.suggest(text, suggestedThreads) ?? [];
    // completedRow folds only the typed text, so titles have to be folded here, and trimmed, for
    // their beginnings to match.
    const titleOf = ({ title }: { title: string }) => foldLetters(title.trim());
    const completed = address ? -1 : completedRow(threads, text, titleOf);
    return scoredAgainstBest(threads, ({ id: threadId, title }) => ({
      kind: "thread",
      label: title,
      primary: { type: "open-thread", threadId, title },
    })).map((candidate, index) =>
      index === completed ? { ...candidate, defaultRank: 1 } : candidate,
    );
  }
}
