import { action, computed, observable, observableRef } from "mobx";
import { stripInlineMarkdown } from "../../../url/strip-inline-markdown.ts";
import { loadTopLevelDomains } from "../../../url/typed-address.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { LatePart } from "../../ground/stores/late-part.ts";
import type { KeywordMode } from "./keywords/keyword-mode.ts";
import type { OmniboxSuggestion } from "./suggestion.ts";
import type { SuggestionSources } from "./suggestion-sources.ts";

/** The address field of a browser tab, or the box of a new tab. */
export type SuggestionProfile = "browser-address" | "new-tab";

/** Turns what is typed into a short list of suggestions. What finds them comes with the first text. */
export class SuggestionsEngine {
  @observable accessor text = "";
  @observableRef accessor runtime: AppRuntime | null = null;
  @observable accessor canBrowse = true;
  private readonly sources: LatePart<SuggestionSources>;

  constructor(
    readonly profile: SuggestionProfile,
    readonly keywordMode: KeywordMode | null = null,
    /** What is typed stays on this device. */
    readonly isPrivate = false,
  ) {
    this.sources = new LatePart(async () => {
      const [{ SuggestionSources }] = await Promise.all([
        import("./suggestion-sources.ts"),
        loadTopLevelDomains(),
      ]);
      return new SuggestionSources(this);
    });
  }

  close() {
    this.sources.close();
  }

  @computed get query(): string {
    return this.text.trim();
  }

  get results(): readonly OmniboxSuggestion[] {
    return this.sources.current?.results ?? [];
  }

  /** Only the box of a new tab has text with marks. In an address field they belong to what is looked for. */
  @action setText(text: string) {
    this.text = this.profile === "new-tab" ? stripInlineMarkdown(text) : text;
    if (this.query && !this.sources.current) this.sources.open().catch(() => {});
  }

  @action setRuntime(runtime: AppRuntime, canBrowse = true) {
    this.runtime = runtime;
    this.canBrowse = canBrowse;
  }
}
