import { computed } from "mobx";
import { typedFieldAddress } from "../../../url/address-field-url.ts";
import { browseUrlFor, classifyInput } from "../../../url/typed-address.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { SuggestedPage } from "../history/history-suggestions.ts";
import type { SuggestionsEngine } from "./suggestions-engine.ts";

const suggestedPages = 5;

/** The typed text, and what several producers ask about it. */
export class TypedQuery {
  constructor(readonly engine: SuggestionsEngine) {}

  /** Without the blanks around it. */
  get text(): string {
    return this.engine.query;
  }

  /** None while there is nothing to propose. */
  get runtime(): AppRuntime | null {
    return this.text ? this.engine.runtime : null;
  }

  get apiBaseUrl(): string {
    return this.engine.runtime?.api.baseUrl ?? "";
  }

  /** The address that the text is; null for words. */
  @computed get address(): string | null {
    const { engine, text } = this;
    if (engine.profile === "browser-address") return typedFieldAddress(text);
    return classifyInput(text) === "browse" ? browseUrlFor(text) : null;
  }

  /** The visited pages that fit best. */
  @computed get pages(): readonly SuggestedPage[] {
    return this.runtime?.browserHistory.suggest(this.text, suggestedPages) ?? [];
  }
}
