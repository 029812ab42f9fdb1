import { action, autorun, computed, observable } from "mobx";
import type { Disposer } from "../../ground/stores/disposers.ts";
import {
  ghostBackspace,
  ghostPartsOf,
  type InlineCompletion,
  resolveInlineCompletion,
  trackGhostDismissal,
} from "../omnibox/inline-completion.ts";
import { SuggestionChoice } from "../omnibox/suggestion-choice.ts";
import type { SuggestionsEngine } from "../omnibox/suggestions-engine.ts";
import type { WebPage } from "../pages/web-page.ts";
import type { AddressInput } from "./address-input.ts";

/** To look for more, such as a whole page that was pasted, would hold up each letter. */
const longestQuestion = 2000;

/** What is proposed for the text of an address field: rows, of which one may be chosen, and a completion in grey. */
export class AddressSuggestions {
  readonly choice: SuggestionChoice;
  @observable private accessor isGhostArmed = false;
  @observable private accessor isGhostDismissed = false;
  private stopFollowing: Disposer | null = null;

  constructor(
    private readonly input: AddressInput,
    private readonly page: Pick<WebPage, "url">,
    private readonly engine: Pick<SuggestionsEngine, "query" | "results" | "setText" | "close">,
  ) {
    this.choice = new SuggestionChoice(engine, () => this.isGhostDismissed);
  }

  close() {
    this.stopFollowing?.();
    this.engine.close();
  }

  /** For who shows them, until `end`. Others learn nothing of what is typed. */
  begin() {
    this.stopFollowing ??= autorun(() => {
      const { text } = this.input;
      // What the page shows already is no question.
      const isQuestion = text.trim() !== this.page.url && text.length <= longestQuestion;
      this.engine.setText(isQuestion ? text : "");
    });
  }

  end() {
    this.stopFollowing?.();
    this.stopFollowing = null;
    this.engine.setText("");
    this.choice.reset();
  }

  /** Before another text stands in the field. */
  @action noteEdit(text: string) {
    const { dismissed } = trackGhostDismissal(this.isGhostDismissed, this.input.text, text);
    this.isGhostDismissed = dismissed;
    this.choice.reset();
  }

  // ---- the completion in grey

  /** Only what the user types is completed. */
  @action armGhost(isArmed: boolean) {
    this.isGhostArmed = isArmed;
  }

  @computed get ghostParts() {
    return ghostPartsOf(this.shownCompletion);
  }

  /** Whether the key has taken the completion away, and so no character. */
  @action takeBackspace(): boolean {
    const { dismissed, consumed } = ghostBackspace(this.isGhostDismissed, this.shownCompletion);
    this.isGhostDismissed = dismissed;
    return consumed;
  }

  /** Also one that a Backspace has taken away. */
  @action takeCompletion(): InlineCompletion | null {
    const { completion } = this;
    if (completion) this.isGhostDismissed = false;
    return completion;
  }

  private get completion(): InlineCompletion | null {
    const { index, row, rows } = this.choice;
    return resolveInlineCompletion(this.input.text, index, row, rows);
  }

  private get shownCompletion(): InlineCompletion | null {
    const isWanted = this.isGhostArmed && !this.isGhostDismissed && !this.choice.chosenRow;
    return isWanted ? this.completion : null;
  }
}
