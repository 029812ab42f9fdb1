/*
 * Base for producers whose rows come from a promise. A reaction on the typed text aborts the
 * request before it and starts the next; the value is stored together with its text, so that
 * results can tell an outdated answer from a current one.
 */
import { action, computed, observableRef, reaction } from "mobx";
import type { SuggestionCandidate } from "../rank-suggestions.ts";
import type { TypedQuery } from "../typed-query.ts";

/** Asks elsewhere for each text, and shows what it learns only while that text stands. */
export abstract class AsyncSuggestionProducer<Value> {
  readonly async = true;
  @observableRef private accessor answer: { text: string; value: Value } | null = null;
  private asking: AbortController | null = null;
  private readonly stopWatching: () => void;

  constructor(protected readonly typed: TypedQuery) {
    this.stopWatching = reaction(
      () => typed.text,
      (text) => this.ask(text),
      { fireImmediately: true },
    );
  }

  close() {
    this.stopWatching();
    this.asking?.abort();
  }

  @computed get results(): SuggestionCandidate[] {
    const { answer, typed } = this;
    return answer && answer.text === typed.text ? this.map(answer.value) : [];
  }

  protected abstract fetch(text: string, signal: AbortSignal): Promise<Value | null>;

  protected abstract map(value: Value): SuggestionCandidate[];

  /** Without an answer there are no rows, and nothing is said. */
  private async ask(text: string) {
    // Comes before the check for empty text, so that clearing the field also ends the request
    // under way.
    this.asking?.abort();
    if (!text) return;
    const asking = new AbortController();
    this.asking = asking;
    const value = await this.fetch(text, asking.signal).catch(() => null);
    // A fetch that ignores its signal may still resolve late; its value is dropped here, also
    // after close.
    if (!asking.signal.aborted && value !== null) this.take(text, value);
  }

  @action private take(text: string, value: Value) {
    this.answer = { text, value };
  }
}
