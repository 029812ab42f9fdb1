import type { ExtensionRuntimeHandle, OmniboxSuggestion } from "../contract.ts";
import type { RunningExtension } from "./running-extension.ts";

/** The user has typed on, and nobody waits for these any more. */
const answerMs = 2000;

/** What an extension says while its keyword stands in the address field. */
export class Omnibox {
  private readonly defaults = new Map<string, { description: string }>();
  private readonly asked = new Map<string, (suggestions: OmniboxSuggestion[]) => void>();

  readonly handle: ExtensionRuntimeHandle["omnibox"];

  constructor(private readonly extensions: ReadonlyMap<string, RunningExtension>) {
    const tell = async (id: string, event: string, ...values: unknown[]) => {
      const extension = this.extensions.get(id);
      await extension?.started;
      extension?.tell(`omnibox.${event}`, values);
    };
    this.handle = {
      notifyInputStarted: (id) => void tell(id, "onInputStarted"),
      notifyInputChanged: (id, text) =>
        new Promise((resolve) => {
          this.asked.get(id)?.([]);
          this.asked.set(id, resolve);
          setTimeout(() => resolve([]), answerMs).unref();
          void tell(id, "onInputChanged", text);
        }),
      notifyInputEntered: (id, text, disposition) =>
        void tell(id, "onInputEntered", text, disposition),
      notifyInputCancelled: (id) => void tell(id, "onInputCancelled"),
      getDefaultSuggestion: (id) => this.defaults.get(id) ?? null,
    };
  }

  call({ id }: RunningExtension, method: string, [input]: unknown[]) {
    if (method === "setDefaultSuggestion") this.defaults.set(id, input as { description: string });
    else if (method === "suggest") this.asked.get(id)?.(input as OmniboxSuggestion[]);
    else throw new Error(`chrome.omnibox.${method} is not available`);
  }
}
