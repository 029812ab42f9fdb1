import { action, observable, observableRef } from "mobx";
import type { ExtensionOmniboxSuggestion } from "../../../../types/extensions.ts";
import type { OmniboxKeywordStore, ParsedKeywordInput } from "./omnibox-keyword-store.ts";

/**
 * Whether the text of one address field is for an extension, and what that proposes. It begins with the extension's
 * keyword, and ends when the text is sent or begins with something else.
 */
export class KeywordMode {
  @observable accessor activeExtensionId: string | null = null;
  @observableRef accessor activeSuggestions: readonly ExtensionOmniboxSuggestion[] = [];
  @observableRef accessor activeDefaultSuggestion: { description: string } | null = null;
  /** What stands in the field. Answers to an earlier text are of no use. */
  private typed: ParsedKeywordInput | null = null;

  constructor(
    private readonly store: OmniboxKeywordStore,
    private readonly onClose: () => void,
  ) {}

  close() {
    this.handleCancel();
    this.onClose();
  }

  get inOmniboxMode(): boolean {
    return this.activeExtensionId !== null;
  }

  async handleAddressInput(text: string): Promise<void> {
    const typed = this.store.parseAddressInput(text);
    if (typed?.extensionId !== this.activeExtensionId) this.handleCancel();
    this.typed = typed;
    if (!typed) return;
    const { extensionId, query } = typed;
    if (!this.inOmniboxMode) this.enter(extensionId);
    const asked = this.store.omnibox?.change({ extensionId, text: query });
    const found = await asked?.catch(() => []);
    if (this.typed === typed) this.setSuggestions(found ?? []);
  }

  /** Hands the text to the extension. False when it is not for one. */
  handleSubmit(text = this.typed?.query ?? "", disposition = "currentTab"): boolean {
    const extensionId = this.leave();
    if (!extensionId) return false;
    this.store.omnibox?.enter({ extensionId, text, disposition });
    return true;
  }

  handleCancel() {
    const extensionId = this.leave();
    if (extensionId) this.store.omnibox?.cancel({ extensionId });
  }

  /** A row of an extension holds a text without it. */
  stripKeywordPrefix(text: string): string {
    const typed = this.store.parseAddressInput(text);
    return typed && typed.extensionId === this.activeExtensionId ? typed.query : text;
  }

  /** An extension that has gone is told nothing. */
  keepOnlyFor(extensionIds: ReadonlySet<string>) {
    if (this.activeExtensionId && !extensionIds.has(this.activeExtensionId)) this.leave();
  }

  @action private enter(extensionId: string) {
    this.activeExtensionId = extensionId;
    this.store.omnibox
      ?.start({ extensionId })
      .then((suggestion) => this.setDefaultSuggestion(extensionId, suggestion))
      .catch(() => {});
  }

  /** Answers the extension that it was for. */
  @action private leave(): string | null {
    const extensionId = this.activeExtensionId;
    this.activeExtensionId = null;
    this.activeSuggestions = [];
    this.activeDefaultSuggestion = null;
    this.typed = null;
    return extensionId;
  }

  @action private setSuggestions(suggestions: readonly ExtensionOmniboxSuggestion[]) {
    this.activeSuggestions = suggestions;
  }

  @action private setDefaultSuggestion(
    extensionId: string,
    suggestion: { description: string } | null,
  ) {
    if (this.activeExtensionId === extensionId) this.activeDefaultSuggestion = suggestion;
  }
}
