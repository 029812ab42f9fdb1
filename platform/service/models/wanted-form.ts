import { createHash } from "node:crypto";
import type { ChatCompletionMessageParam } from "openai/resources/chat/completions";
import { withoutThoughts } from "./answer-pieces.ts";
import type { KnownModel } from "./known-model.ts";
import type { WrittenQuestion } from "./models.ts";

type Message = ChatCompletionMessageParam;

/** Stands for a turn of the model. */
const betweenWords = "Let me see.";

/** The same question in the form that the model's endpoint takes. */
export function inWantedForm(question: WrittenQuestion, model: KnownModel): WrittenQuestion {
  const messages = inTurn(question.messages).map((message) => {
    const named = model.takesAnyCallId ? message : withStrictIds(message);
    if (model.answersWithThoughts === "none") return withoutThoughts(named);
    const isBare = model.answersWithThoughts === "all" && named.role === "assistant";
    // An empty text would count as none.
    return isBare ? { ...{ reasoning_content: " " }, ...named } : named;
  });
  return { ...question, messages };
}

/**
 * Some endpoints take no message of the user behind another one, or behind what a tool has answered. Others don't mind a
 * short word between them, so it stands there for all: from some refusals nothing can be learned.
 */
function inTurn(messages: readonly Message[]): Message[] {
  return messages.flatMap((message, place): Message[] => {
    const before = messages[place - 1]?.role;
    const isEarly = message.role === "user" && (before === "user" || before === "tool");
    return isEarly ? [{ role: "assistant", content: betweenWords }, message] : [message];
  });
}

/** Local programs give a call an id that the model's own template refuses. */
function withStrictIds(message: Message): Message {
  if (message.role === "tool") return { ...message, tool_call_id: strictId(message.tool_call_id) };
  if (message.role !== "assistant" || !message.tool_calls) return message;
  const tool_calls = message.tool_calls.map((call) => ({ ...call, id: strictId(call.id) }));
  return { ...message, tool_calls };
}

/** Strict ones take only ids of nine letters and digits. */
export function strictId(id: string): string {
  return createHash("sha256").update(id).digest("hex").slice(0, 9);
}
