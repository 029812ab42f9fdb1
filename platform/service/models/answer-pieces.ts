import type { ChatCompletionChunk } from "openai/resources/chat/completions";
import type { JsonRecord } from "#shared/types/chat.ts";

/** What a model answers, piece by piece. The pieces of several calls may alternate. */
export type AnswerPiece =
  | { kind: "thinking" | "text"; text: string }
  | { kind: "call"; index: number; id?: string; name?: string; input?: string; extra?: JsonRecord }
  | { kind: "end"; reason: string }
  /** In place of earlier turns, which had no more room. */
  | { kind: "summary"; text: string };

/** The names by which endpoints send thoughts. */
const thoughtFields = ["reasoning_content", "reasoning", "thinking"] as const;

type Delta = Omit<ChatCompletionChunk.Choice.Delta, "tool_calls"> &
  Partial<Record<(typeof thoughtFields)[number], unknown>>;

/** A last chunk may have no choice, and tell only what was used. */
export function piecesOf({ choices }: Partial<ChatCompletionChunk>): AnswerPiece[] {
  const [choice] = choices ?? [];
  if (!choice) return [];
  const delta = (choice.delta ?? {}) as Delta;
  const pieces: AnswerPiece[] = [];
  const thought = thoughtFields.map((field) => delta[field]).find(isText);
  if (thought) pieces.push({ kind: "thinking", text: thought });
  const text = delta.content || delta.refusal;
  if (text) pieces.push({ kind: "text", text });
  for (const [place, call] of (choice.delta?.tool_calls ?? []).entries()) {
    const { index = place, id, type: _, function: called, ...extra } = call;
    pieces.push({
      kind: "call",
      index,
      ...(id && { id }),
      ...(called?.name && { name: called.name }),
      ...(called?.arguments && { input: called.arguments }),
      ...(Object.keys(extra).length > 0 && { extra: extra as JsonRecord }),
    });
  }
  if (choice.finish_reason) pieces.push({ kind: "end", reason: choice.finish_reason });
  return pieces;
}

function isText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}
