import type { JsonRecord, ToolOutput } from "#shared/types/chat.ts";
import type { ClientToolResult } from "#shared/types/realtime.ts";
import type { Reply, ToolCall } from "../turns/reply.ts";
import type { TextStep, ToolStep } from "./steps.ts";
import type { CallEffect, Surroundings } from "./surroundings.ts";
import type { Question } from "./tools/tool.ts";

/**
 * Writes into a reply, and yields the milliseconds to pause or what to wait for. Who stops asking has
 * stopped it.
 */
export type Playing<Result = void> = Generator<number | Promise<void>, Result, void>;

const words = /\s*\S+\s*/g;
/** Each stands for what the newest result that has one says under that name. */
const idMarks = ["tabId", "browserTabId"];

/** A long input comes in longer pieces, not for longer. */
const minPieceLength = 24;
const maxPieces = 40;

export function* playText(reply: Reply, step: TextStep): Playing {
  const { type, wordMs, mayHaveBegun } = step;
  const text = typeof step.text === "string" ? step.text : step.text(reply);
  if (type === "summary") return reply.addSummary(text);
  const rest = text.slice(mayHaveBegun ? saidLength(reply, type, text) : 0);
  if (!rest) return;
  const segment = reply.startText(type);
  for (const word of rest.match(words) ?? [rest]) {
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
export function* playCallInput(
  reply: Reply,
  step: ToolStep,
  surroundings: Surroundings,
): Playing<ToolCall> {
  const input = { ...step.input, ...step.inputByThen?.(surroundings) };
  const json = withIds(JSON.stringify(input), reply);
  const call = reply.startCall(step.name, JSON.parse(json) as JsonRecord);
  const length = Math.max(minPieceLength, Math.ceil(json.length / maxPieces));
  const pieces = step.pieceMs ? json.match(new RegExp(`.{1,${length}}`, "gsu")) : null;
  for (const piece of pieces ?? [json]) {
    reply.addInput(call, piece);
    yield step.pieceMs ?? 0;
  }
  reply.commitCall(call);
  return call;
}

function withIds(json: string, { segments }: Reply): string {
  return idMarks.reduce((written, name) => {
    const mark = `$${name}`;
    if (!written.includes(mark)) return written;
    const inResult = new RegExp(`^\\{.*?"${name}":"([^"\\\\]+)"`, "s");
    for (const segment of segments.toReversed()) {
      const result = segment.type === "tool_call" && segment.content.result?.content;
      const id = typeof result === "string" && inResult.exec(result)?.[1];
      if (id) return written.replaceAll(mark, () => JSON.stringify(id).slice(1, -1));
    }
    return written;
  }, json);
}

/** Plays the rest of a call. It stays open when the user has to allow something before. */
export function* playCallResult(
  reply: Reply,
  call: ToolCall,
  step: ToolStep,
  surroundings: Surroundings,
  ask: (question: Question) => void,
): Playing {
  if (step.isOnDevice) return yield* playOnDevice(reply, call, step, surroundings);
  const { ms = 0, result = {}, meta, error, child } = step;
  if (child) reply.addMeta(call, { childThreadId: surroundings.startChild(child) });
  yield ms;
  if (meta) reply.addMeta(call, meta);
  if (step.fileEdit) reply.setFileEdit(call, step.fileEdit);
  if (error !== undefined) return reply.failCall(call, error);
  if (step.isCancelled) return reply.endCall(call, "cancelled");

  const work = yield* effectOf(step.work?.(surroundings).then(() => ({})) ?? {});
  if (work.error) return reply.failCall(call, work.error);
  const output = typeof result === "function" ? result(surroundings) : result;
  const effect = yield* effectOf(
    step.carryOut?.(surroundings) ?? surroundings.carryOut(call, output),
  );
  if (effect.question) return ask(effect.question);
  if (effect.error) return reply.failCall(call, effect.error);
  if (effect.fileEdit) {
    const { containerDriveItemId } = effect.fileEdit;
    const told = step.fileEdit && { containerDriveItemId, ...step.fileEdit };
    reply.setFileEdit(call, told ?? effect.fileEdit);
  }
  reply.endCall(call, "success", effect.output ?? output);
}

/** What fails while it is waited for is a failure of the call. */
function* effectOf(work: CallEffect | Promise<CallEffect>): Playing<CallEffect> {
  if (!(work instanceof Promise)) return work;
  const settled: { effect: CallEffect } = { effect: {} };
  yield work
    .catch((error: Error) => ({ error: error.message }))
    .then((effect) => {
      settled.effect = effect;
    });
  return settled.effect;
}

function* playOnDevice(
  reply: Reply,
  call: ToolCall,
  step: ToolStep,
  surroundings: Surroundings,
): Playing {
  // The reply is written only when this is asked again: the turn may have been stopped meanwhile.
  const answer: ClientToolResult = { content: "", isError: true };
  yield surroundings.callDevice(call).then(async (result) => {
    const flaw = result.isError ? null : await step.flaw?.().catch(() => null);
    Object.assign(answer, result, flaw && { content: flaw, isError: true });
  });
  const { isError, requiredAction: _, links, ...output } = answer;
  if (links) reply.addMeta(call, { links });
  if (isError) reply.failCall(call, answer.content);
  else reply.endCall(call, "success", output as ToolOutput);
}
