/*
 * Keeps keyword mode off and has no suggestions to offer. Typed text comes back unchanged from
 * `stripKeywordPrefix`, and a submit resolves to false whatever the input, so nothing is opened
 * from here.
 */
import { EmptyModule } from "../../ground/stores/runtime-module.ts";

/** No extension has a keyword. */
export class OmniboxPlaceholder extends EmptyModule {
  readonly inOmniboxMode: boolean = false;
  readonly activeDefaultSuggestion: { description: string } | null = null;
  readonly activeSuggestions: readonly { content: string; description: string }[] = [];

  stripKeywordPrefix(text: string): string {
    return text;
  }

  async handleAddressInput(_text: string): Promise<void> {}

  async handleSubmit(_input: { text: string; disposition: "currentTab" }): Promise<boolean> {
    return false;
  }

  async handleCancel(): Promise<void> {}
}
