import { computed, reaction } from "mobx";
import type { OmniboxBridge } from "../../../../types/extension-bridge.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../../ground/stores/runtime-module.ts";
import type { BrowserExtensionsLayer } from "../../extensions/browser-extensions-layer.ts";
import { KeywordMode } from "./keyword-mode.ts";

export interface ParsedKeywordInput {
  extensionId: string;
  /** What stands behind the keyword, as it was typed. */
  query: string;
}

/** The words by which extensions answer in address fields. Each field has a mode of its own. */
export class OmniboxKeywordStore implements RuntimeModule {
  private readonly modes = new Set<KeywordMode>();
  private stopFollowing: Disposer | null = null;

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    this.stopFollowing = reaction(
      () => new Set(this.extensionsByKeyword.values()),
      (extensionIds) => {
        for (const mode of this.modes) mode.keepOnlyFor(extensionIds);
      },
    );
  }

  close() {
    this.stopFollowing?.();
    for (const mode of [...this.modes]) mode.close();
  }

  /** Null without extensions. */
  get omnibox(): OmniboxBridge | null {
    return this.browser.omnibox;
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

  /** Only windows with web pages have address fields, and so this store. */
  private get browser(): BrowserExtensionsLayer {
    return this.runtime.browser as BrowserExtensionsLayer;
  }

  /** Of several extensions with the same keyword, the last has it. */
  @computed private get extensionsByKeyword(): ReadonlyMap<string, string> {
    return new Map(
      this.browser.extensionActions.flatMap(({ extensionId, keyword }) =>
        keyword ? [[keyword.toLowerCase(), extensionId]] : [],
      ),
    );
  }
}
