import type {
  ChatCompletionMessageParam,
  ChatCompletionTool,
} from "openai/resources/chat/completions";
import type { TurnFailure } from "#shared/types/chat.ts";
import type { Clock } from "../contract.ts";
import type { ModelSettings } from "../settings.ts";
import type { AnswerPiece } from "./answer-pieces.ts";
import { type KnownModel, knownModelOf } from "./known-model.ts";
import { failureOf, isRefusedRequest, isTooLong } from "./model-failure.ts";
import { ModelLine } from "./model-line.ts";

/** The user leaves the choice to whoever runs the service. */
export const AUTO_MODEL = "auto";

export interface Question {
  /** As the user has chosen it. */
  modelId: string;
  effort: string | null;
  /** Writes the request for the model that is asked. */
  write(model: KnownModel): Promise<WrittenQuestion>;
}

export interface WrittenQuestion {
  messages: ChatCompletionMessageParam[];
  tools: ChatCompletionTool[];
}

/** Of an endpoint that does not tell. Most models take more. */
const usualContextWindow = 32_000;
const leastContextWindow = 2_000;

const listLastsMs = 60_000;

/** The models of the endpoint that the settings name. */
export class Models {
  private readonly line: ModelLine;
  private known: KnownModel[] = [];
  private listing: { at: number; models: Promise<KnownModel[]> } | null = null;

  constructor(
    readonly settings: ModelSettings,
    private readonly clock: Clock,
  ) {
    this.line = new ModelLine(settings);
  }

  /** All that the endpoint has. When it does not answer, those that are known. */
  list(): Promise<KnownModel[]> {
    const now = this.clock.now();
    if (!this.listing || now - this.listing.at > listLastsMs) {
      this.listing = { at: now, models: this.readList() };
    }
    return this.listing.models;
  }

  /** The model that answers when the user has chosen this one, or none, as far as is known. */
  answering(chosenId: string | null): string {
    const isThere = this.known.length === 0 || this.known.some(({ id }) => id === chosenId);
    if (chosenId && chosenId !== AUTO_MODEL && isThere) return chosenId;
    return this.settings.name ?? this.known[0]?.id ?? AUTO_MODEL;
  }

  /** Ends without a piece of the kind "end" when the line has broken. */
  async *ask(question: Question, signal: AbortSignal): AsyncGenerator<AnswerPiece, void> {
    const model = await this.find(question.modelId);
    for (;;) {
      const { messages, tools } = await question.write(model);
      const effort = model.takesEffort ? question.effort : null;
      const request = {
        model: model.id,
        messages,
        ...(tools.length > 0 && { tools }),
        ...(effort && { reasoning_effort: effort as "low" }),
      };
      try {
        return yield* this.line.ask(request, signal);
      } catch (error) {
        if (!learnFrom(error, model, JSON.stringify(messages))) throw error;
      }
    }
  }

  transcribe: ModelLine["transcribe"] = (...recording) => this.line.transcribe(...recording);

  /** What the user is told of an error that asking has ended with. */
  failureOf(error: unknown, modelId: string): TurnFailure {
    return failureOf(error, modelId, this.settings);
  }

  /** The same for a line that broke in the middle of an answer, and did so again and again. */
  get brokenLine(): TurnFailure {
    const { host } = new URL(this.settings.url);
    const text = `The line to ${host} keeps breaking in the middle of the answer. Check that it is well, then try again.`;
    return { code: "unexpected", text };
  }

  private async find(chosenId: string): Promise<KnownModel> {
    if (this.known.length === 0) await this.list();
    const id = this.answering(chosenId);
    const known = this.known.find((model) => model.id === id);
    if (known) return known;
    // An endpoint need not list what it has.
    const model = knownModelOf({ id });
    this.known.push(model);
    return model;
  }

  private async readList(): Promise<KnownModel[]> {
    try {
      const listed = await this.line.list();
      // What was learned of a model holds on.
      this.known = listed.map((model) => {
        return this.known.find(({ id }) => id === model.id) ?? knownModelOf(model);
      });
    } catch {
      this.listing = null;
    }
    return this.known;
  }
}

/** Whether the same question can be asked anew, in a way that the model takes. */
function learnFrom(error: unknown, model: KnownModel, written: string): boolean {
  if (isTooLong(error)) {
    // Four characters are a token, more or less.
    const asked = Math.min(model.contextWindow ?? usualContextWindow, written.length / 4);
    if (asked < leastContextWindow) return false;
    model.contextWindow = Math.floor(asked / 2);
    return true;
  }
  if (!isRefusedRequest(error)) return false;
  const { message } = error as Error;
  if (model.takesEffort && /effort|reasoning|think/i.test(message)) {
    model.takesEffort = false;
    return true;
  }
  if (model.takesPictures && written.includes('"image_url"')) {
    model.takesPictures = false;
    return true;
  }
  return false;
}
