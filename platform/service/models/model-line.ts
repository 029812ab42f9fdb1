import type { OpenAI } from "openai";
import type { ChatCompletionCreateParamsStreaming } from "openai/resources/chat/completions";
import type { JsonRecord } from "#shared/types/chat.ts";
import type { ModelSettings } from "../settings.ts";
import { type AnswerPiece, piecesOf } from "./answer-pieces.ts";
import { WrittenThoughts } from "./written-thoughts.ts";

export type ModelRequest = Omit<ChatCompletionCreateParamsStreaming, "stream">;

const brokenText = "The connection to the model broke off.";

/** Longer waits are for the user: a turn that says nothing for minutes looks broken. */
const longestWaitSeconds = 60;

/** The line to the endpoint that the settings name. Its failures are those of the library. */
export class ModelLine {
  private client: Promise<OpenAI> | null = null;

  constructor(readonly settings: ModelSettings) {}

  /** Ends without a piece of the kind "end" when the line has broken. */
  async *ask(request: ModelRequest, signal: AbortSignal): AsyncGenerator<AnswerPiece> {
    const client = await this.open();
    // The library never lets go of a signal, and one may serve a hundred questions.
    const options = { signal: AbortSignal.any([signal]) };
    const { data: chunks, response } = await client.chat.completions
      .create({ ...request, stream: true }, options)
      .withResponse();
    if (response.headers.get("Content-Type")?.startsWith("text/html")) {
      chunks.controller.abort();
      throw Object.assign(new Error("<html>"), { status: response.status });
    }
    const thoughts = new WrittenThoughts();
    try {
      for await (const chunk of chunks) {
        for (const piece of piecesOf(chunk)) yield* thoughts.read(piece);
      }
      yield* thoughts.end();
    } catch (error) {
      // What the system says of a socket does not tell whose it was.
      throw isOfEndpoint(error)
        ? error
        : Object.assign(new Error(brokenText), { status: undefined });
    }
  }

  /** With all that the endpoint tells of each. */
  async list(): Promise<(JsonRecord & { id: string })[]> {
    const client = await this.open();
    const { data } = await client.models.list({ timeout: 10_000, maxRetries: 0 });
    return (data ?? []) as unknown as (JsonRecord & { id: string })[];
  }

  /** In the language of the recording: a model that is told another one translates. */
  async transcribe(model: string, file: File, prompt?: string): Promise<string> {
    const client = await this.open();
    const { text } = await client.audio.transcriptions.create({ model, file, prompt });
    return text;
  }

  private open(): Promise<OpenAI> {
    this.client ??= this.connect();
    return this.client;
  }

  /** The library comes with the first question: most services never ask one. */
  private async connect(): Promise<OpenAI> {
    const { url, key } = this.settings;
    const { OpenAI } = await import("openai");
    return new OpenAI({
      baseURL: url,
      apiKey: key ?? "none",
      // Else they would come from the environment, which may hold those of another endpoint.
      organization: null,
      project: null,
      defaultHeaders: key ? {} : { Authorization: null },
      logLevel: "off",
      fetch: fetchPatiently,
    });
  }
}

/** Any other error is a fault of the service. */
export function isOfEndpoint(error: unknown): boolean {
  return error instanceof Error && "status" in error;
}

/** The library tries again by itself, and would also wait for hours if the endpoint asks for it. */
async function fetchPatiently(input: string | URL | Request, init?: RequestInit) {
  const response = await fetch(input, init);
  const wait = Number(response.headers.get("Retry-After"));
  if (response.ok || !(wait > longestWaitSeconds)) return response;
  const headers = new Headers(response.headers);
  headers.set("X-Should-Retry", "false");
  return new Response(response.body, { status: response.status, headers });
}
