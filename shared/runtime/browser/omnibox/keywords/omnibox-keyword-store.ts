import { action, computed, observableRef } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../../ground/stores/runtime-module.ts";
import type {
  BrowserExtensionsLayer,
  OmniboxKeyword,
} from "../../extensions/browser-extensions-layer.ts";
import { KeywordMode } from "./keyword-mode.ts";

export interface ParsedKeywordInput {
  extensionId: string;
  /** What stands behind the keyword, as it was typed. */
  query: string;
}

/** The words by which extensions answer in address fields. Each field has a mode of its own. */
export class OmniboxKeywordStore implements RuntimeModule {
  @observableRef accessor keywords: readonly OmniboxKeyword[] = [];
  private readonly modes = new Set<KeywordMode>();
  private unsubscribe: Disposer | null = null;

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    const { browser } = this;
    this.setKeywords(browser.listOmniboxKeywords());
    this.unsubscribe = browser.subscribeOmniboxKeywords((keywords) => this.setKeywords(keywords));
  }

  close() {
    this.unsubscribe?.();
    for (const mode of [...this.modes]) mode.close();
  }

  /** Only windows with web pages have address fields, and so this store. */
  get browser(): BrowserExtensionsLayer {
    return this.runtime.browser as BrowserExtensionsLayer;
  }

  openMode(): KeywordMode {
    const mode = new KeywordMode(this, () => this.modes.delete(mode));
    this.modes.add(mode);
    return mode;
  }

  /** Null for a text that does not begin with a keyword. */
  parseAddressInput(text: string): ParsedKeywordInput | null {
    const [word = ""] = text.split(" ", 1);
    const extensionId = this.extensionsByKeyword.get(word.toLowerCase());
    return extensionId ? { extensionId, query: text.slice(word.length + 1) } : null;
  }

  /** Of several extensions with the same keyword, the last has it. */
  @computed private get extensionsByKeyword(): ReadonlyMap<string, string> {
    const named = this.keywords.filter(({ keyword }) => keyword);
    return new Map(named.map(({ extensionId, keyword }) => [keyword.toLowerCase(), extensionId]));
  }

  @action private setKeywords(keywords: readonly OmniboxKeyword[]) {
    this.keywords = [...keywords];
    const extensionIds = new Set(keywords.map(({ extensionId }) => extensionId));
    for (const mode of this.modes) mode.keepOnlyFor(extensionIds);
  }
}
