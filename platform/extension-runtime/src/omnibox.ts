import type { ExtensionOmniboxSuggestion } from "../../../shared/types/extensions.ts";
import type { ExtensionRuntimeHandle } from "../contract.ts";
import type { RunningExtension } from "./running-extension.ts";

/** The user has typed on, and nobody waits for these any more. */
const answerMs = 2000;

interface Question {
  id: number;
  answer(suggestions: ExtensionOmniboxSuggestion[]): void;
}

/** What an extension says while its keyword stands in the address field. */
export class Omnibox {
  private readonly defaults = new Map<string, { description: string }>();
  private readonly asked = new Map<string, Question>();
  private lastQuestion = 0;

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
        new Promise((answer) => {
          const question = { id: ++this.lastQuestion, answer };
          this.asked.get(id)?.answer([]);
          this.asked.set(id, question);
          setTimeout(() => answer([]), answerMs).unref();
          void tell(id, "onInputChanged", text, question.id);
        }),
      notifyInputEntered: (id, text, disposition) => {
        this.extensions.get(id)?.noteCall();
        void tell(id, "onInputEntered", text, disposition);
      },
      notifyInputCancelled: (id) => void tell(id, "onInputCancelled"),
      getDefaultSuggestion: (id) => this.defaults.get(id) ?? null,
    };
  }

  call({ id }: RunningExtension, method: string, values: unknown[]) {
    switch (method) {
      case "setDefaultSuggestion":
        return void this.defaults.set(id, values[0] as { description: string });
      case "suggest":
        return this.take(id, values[0]);
      case "sendSuggestions":
        return this.take(id, values[1], values[0]);
    }
    throw new Error(`chrome.omnibox.${method} is not available`);
  }

  /** An answer to an earlier text is of no use. */
  private take(extensionId: string, suggestions: unknown, questionId?: unknown) {
    const question = this.asked.get(extensionId);
    if (!question || (questionId ?? question.id) !== question.id) return;
    question.answer(Array.isArray(suggestions) ? suggestions : []);
  }
}
