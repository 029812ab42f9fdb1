import type { Reply, ToolCall } from "../turns/reply.ts";
import type { Surroundings, TextStep, ToolStep } from "./steps.ts";

/** Writes into a reply, and yields the milliseconds to pause. Who stops asking has stopped it. */
export type Playing<Result = void> = Generator<number, Result, void>;

const inputPieces = /[\s\S]{1,24}/gu;
const words = /\s*\S+\s*/g;

export function* playText(reply: Reply, { type, text, wordMs }: TextStep): Playing {
  if (type === "summary") return reply.addSummary(text);
  const rest = text.slice(saidLength(reply, type, text));
  if (!rest) return;
  const segment = reply.startText(type);
  for (const word of rest.match(words) ?? []) {
    reply.addText(segment, word);
    yield wordMs;
  }
  if (type === "thinking") reply.endThinking(segment);
}

/** How much of a text the reply ends with already, from runs that a restart has cut off. */
function saidLength({ segments }: Reply, type: TextStep["type"], text: string): number {
  let tail = "";
  let length = 0;
  for (let order = segments.length - 1; order >= 0; order--) {
    const segment = segments[order];
    if (segment?.type !== type) break;
    tail = segment.content.text + tail;
    if (text.startsWith(tail)) length = tail.length;
  }
  return length;
}

/** Plays a call up to where it could run. */
export function* playCallInput(reply: Reply, step: ToolStep): Playing<ToolCall> {
  const call = reply.startCall(step.name, step.input);
  const json = JSON.stringify(step.input);
  for (const piece of step.pieceMs ? (json.match(inputPieces) ?? []) : [json]) {
    reply.addInput(call, piece);
    yield step.pieceMs ?? 0;
  }
  reply.commitCall(call);
  return call;
}

export function* playCallResult(
  reply: Reply,
  call: ToolCall,
  { ms = 0, result = {}, error, isCancelled }: ToolStep,
  surroundings: Surroundings,
): Playing {
  yield ms;
  if (error !== undefined) reply.failCall(call, error);
  else if (isCancelled) reply.endCall(call, "cancelled");
  else reply.endCall(call, "success", typeof result === "function" ? result(surroundings) : result);
}
