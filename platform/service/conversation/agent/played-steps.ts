import { z } from "zod";
import type { FileEditInfo, ToolOutput } from "#shared/types/chat.ts";
import { withoutTagsAtEnd } from "./mock-tags.ts";
import { maxPauseMs, maxSteps, msPerWord, toolMs } from "./script-writer.ts";
import type { Script, Step, TextStep, ToolStep } from "./steps.ts";

const playCommand = /^\s*\/play\s+(.*)$/s;

/** A longer text comes faster. */
const usualTextMs = 2_000;
const inputPieceMs = 20;

const outputKeys = ["content", "row", "items", "total", "files"];

const record = z.record(z.string(), z.unknown());
const pause = z.number().min(0).max(maxPauseMs);

const question = z.looseObject({
  title: z.string(),
  elements: z.array(z.looseObject({ id: z.string().optional() })),
  timeoutMs: z.number().optional(),
});

/**
 * By the key that names each. What a call carries is passed on unread, so that clients can be tried with
 * values of wrong types.
 */
const stepShapes: Record<string, z.ZodType<Step>> = {
  tool: z
    .object({
      tool: z.string(),
      input: record.default({}),
      result: z.unknown().optional(),
      error: z.string().optional(),
      meta: record.optional(),
      fileEdit: record.optional(),
      ms: pause.default(toolMs),
      ask: question.optional(),
    })
    .transform(({ tool, result, fileEdit, ask, ...rest }) => ({
      ...rest,
      kind: "tool",
      name: tool,
      pieceMs: inputPieceMs,
      result: outputOf(result),
      fileEdit: fileEdit as FileEditInfo | undefined,
      ask: ask as ToolStep["ask"],
    })),
  client: z
    .object({ client: z.string(), input: record.default({}) })
    .transform(({ client, input }) => ({ kind: "tool", name: client, input, isOnDevice: true })),
  child: z
    .object({ child: z.string(), steps: z.array(z.unknown()).default([]) })
    .transform(({ child, steps }) => startChild(child, steps)),
  notice: z
    .object({ notice: z.string(), context: record.optional() })
    .transform(({ notice, context }) => ({ kind: "notice", text: notice, context })),
  fail: z
    .object({ fail: z.string(), message: z.string().default("The reply failed.") })
    .transform(({ fail, message }) => ({ kind: "fail", code: fail, message })),
  text: z
    .object({ text: z.string(), ms: pause.optional() })
    .transform(({ text, ms }) => textStep("text", text, ms)),
  thinking: z
    .object({ thinking: z.string(), ms: pause.optional() })
    .transform(({ thinking, ms }) => textStep("thinking", thinking, ms)),
  wait: z.object({ wait: pause }).transform(({ wait }) => ({ kind: "wait", ms: wait })),
  links: z
    .object({ links: z.array(z.unknown()) })
    .transform(({ links }) => ({ kind: "links", links })),
};

/** The steps that a message `/play [ … ]` lists; null for any other message. */
export function playedScript(text: string): Script | null {
  const json = playCommand.exec(text)?.[1];
  if (json === undefined) return null;
  try {
    const list = JSON.parse(withoutTagsAtEnd(json));
    return z.array(record).max(maxSteps).parse(list).map(stepOf);
  } catch (error) {
    const reason = error instanceof z.ZodError ? z.prettifyError(error) : (error as Error).message;
    return [{ kind: "fail", code: "invalid_request", message: `This can't be played: ${reason}` }];
  }
}

/** A `thread` call whose new thread plays these steps. */
export function startChild(title: string, steps: unknown[], taskPlan?: string): ToolStep {
  return {
    kind: "tool",
    name: "thread",
    input: { action: "create", title },
    child: { title, message: `/play ${JSON.stringify(steps)}`, taskPlan },
    result: { content: `Started "${title}".` },
  };
}

function stepOf(written: Record<string, unknown>, index: number): Step {
  const shape = Object.entries(stepShapes).find(([key]) => key in written)?.[1];
  if (!shape) throw new Error(`Step ${index + 1} is of no known kind.`);
  return shape.parse(written);
}

function textStep(type: TextStep["type"], text: string, ms?: number): TextStep {
  const words = text.match(/\S+/g)?.length ?? 1;
  const wordMs = ms === undefined ? Math.min(msPerWord, usualTextMs / words) : ms / words;
  return { kind: "text", type, text, wordMs };
}

/** Whatever is no record of a result's own keys is its content. */
function outputOf(result: unknown): ToolOutput {
  if (result === undefined) return {};
  if (typeof result !== "object" || result === null) return { content: result };
  const isOutput = Object.keys(result).every((key) => outputKeys.includes(key));
  return isOutput && !Array.isArray(result) ? result : { content: JSON.stringify(result) };
}
