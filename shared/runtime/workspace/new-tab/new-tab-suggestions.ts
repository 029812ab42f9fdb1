/*
 * Feeds the text of a new tab's box to a suggestions engine and derives from the engine's rows
 * which one is chosen and what completion is shown behind the text. `init` starts the reactions
 * that carry text to the engine and put the choice back to its start when the text or the number
 * of rows changes. Key handlers then move the choice, hide the completion or accept it into the
 * box. `close` ends both the reactions and the engine.
 */
import { action, autorun, compareStructural, computed, observable, reaction } from "mobx";
import {
  ghostBackspace,
  ghostPartsOf,
  type InlineCompletion,
  resolveInlineCompletion,
  trackGhostDismissal,
} from "../../browser/omnibox/inline-completion.ts";
import type { OmniboxSuggestion } from "../../browser/omnibox/suggestion.ts";
import { copyWithToast } from "../../browser/omnibox/suggestion-actions.ts";
import {
  clampSuggestionIndex,
  cycleSuggestionIndex,
  displayIndexFor,
  initialSuggestionIndex,
  stepSuggestionIndex,
  suggestionAtIndex,
} from "../../browser/omnibox/suggestion-index.ts";
import type { SuggestionsEngine } from "../../browser/omnibox/suggestions-engine.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { NewTabStore } from "./new-tab-store.ts";
import { kindAllowedForComputer } from "./submit-action.ts";

/** What a new tab proposes for the typed text: the rows, the chosen one, and its grey completion. */
export class NewTabSuggestions {
  @observable accessor selectedSuggestionIndex = -1;
  @observable accessor inlineGhostDismissed = false;

  private readonly disposers = new Disposers();

  constructor(
    private readonly tab: NewTabStore,
    private readonly suggestionsEngine: SuggestionsEngine,
  ) {}

  /**
   * The engine gets its runtime first, because `autorun` runs at once and already hands it text. A
   * second call without `close` would add a second set of reactions.
   */
  init() {
    const { input, runtime } = this.tab;
    const engine = this.suggestionsEngine;
    engine.setRuntime(runtime, runtime.canBrowse);
    // Where suggestions are not allowed the engine gets an empty text, which replaces what was
    // typed before. The first reaction builds a new array on each run, so it needs the structural
    // comparison: going from "a" to "a " with the same number of rows leaves the choice alone.
    this.disposers.add(
      autorun(() => engine.setText(this.maySuggest ? input.text : "")),
      reaction(
        () => [input.text.trim(), this.count],
        () => this.resetSuggestionIndex(),
        { equals: compareStructural },
      ),
      reaction(
        () => input.text,
        (text, previous) => {
          const { dismissed } = trackGhostDismissal(this.inlineGhostDismissed, previous, text);
          this.inlineGhostDismissed = dismissed;
        },
      ),
    );
  }

  /**
   * The reactions stop first, so that no later change of the text reaches a closed engine through
   * them.
   */
  close() {
    this.disposers.dispose();
    this.suggestionsEngine.close();
  }

  @computed get unifiedSuggestions(): readonly OmniboxSuggestion[] {
    const { conversationOnly, isComputerManaged } = this.tab;
    const rows = conversationOnly ? [] : this.suggestionsEngine.results;
    return isComputerManaged ? rows.filter(({ kind }) => kindAllowedForComputer(kind)) : rows;
  }

  @computed get count(): number {
    return this.unifiedSuggestions.length;
  }

  get displayedSuggestionIndex(): number {
    return displayIndexFor(this.selectedSuggestionIndex, this.count);
  }

  @computed get selectedUnifiedSuggestion(): OmniboxSuggestion | null {
    return suggestionAtIndex(this.unifiedSuggestions, this.selectedSuggestionIndex);
  }

  /**
   * Takes no account of a dismissal, so that the key handlers can still see a completion that is
   * hidden.
   */
  @computed get rawInlineCompletion(): InlineCompletion | null {
    return resolveInlineCompletion(
      this.tab.input.text,
      this.selectedSuggestionIndex,
      this.selectedUnifiedSuggestion,
      this.unifiedSuggestions,
    );
  }

  get inlineCompletion(): InlineCompletion | null {
    return this.inlineGhostDismissed ? null : this.rawInlineCompletion;
  }

  @computed get inlineGhostParts() {
    return ghostPartsOf(this.inlineCompletion);
  }

  @action moveSuggestion(step: number) {
    const { selectedSuggestionIndex: index, count } = this;
    this.selectedSuggestionIndex = stepSuggestionIndex(index, count, step);
  }

  @action cycleSuggestion(step: number) {
    const { selectedSuggestionIndex: index, count } = this;
    this.selectedSuggestionIndex = cycleSuggestionIndex(index, count, step);
  }

  @action setSuggestionIndex(index: number) {
    this.selectedSuggestionIndex = clampSuggestionIndex(index, this.count);
  }

  @action resetSuggestionIndex() {
    this.selectedSuggestionIndex = initialSuggestionIndex(this.count);
  }

  /** Answers whether the key has hidden a completion, and so must delete nothing. */
  @action handleInlineGhostBackspace(): boolean {
    const outcome = ghostBackspace(this.inlineGhostDismissed, this.rawInlineCompletion);
    this.inlineGhostDismissed = outcome.dismissed;
    return outcome.consumed;
  }

  /**
   * Works from the raw completion, so a hidden one is accepted too. Without one it answers false
   * and changes nothing.
   */
  @action acceptInlineCompletion(): boolean {
    const completion = this.rawInlineCompletion;
    if (!completion) return false;
    this.inlineGhostDismissed = false;
    this.tab.input.setText(completion.acceptedText);
    return true;
  }

  /**
   * Knows only the action "copy" and answers false for any other id, or if the row lacks it. True
   * means that copying has begun, not that it has finished.
   */
  runSuggestionAction(suggestion: OmniboxSuggestion, actionId: string): boolean {
    const found = suggestion.actions?.find(({ id }) => id === actionId);
    if (found?.id !== "copy") return false;
    void copyWithToast(this.tab.runtime, found.text);
    return true;
  }

  /**
   * Blankness is judged on trimmed text, but the engine gets the text as typed: "  " becomes "",
   * while " ab" keeps its space.
   */
  private get maySuggest(): boolean {
    const { tab } = this;
    const { mentions, session, suggestionsEnabled } = tab.runtime;
    if (tab.conversationOnly || !suggestionsEnabled || !session.canAccessApp) return false;
    return !tab.isBlank && !tab.input.hasMentions && !mentions.active;
  }
}
