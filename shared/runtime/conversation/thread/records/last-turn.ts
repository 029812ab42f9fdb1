import type { ThreadMessage } from "./messages.ts";
import { isUserOrSystemRole } from "./vocabulary.ts";

export interface TurnAnchor {
  assistant?: ThreadMessage;
  /** The user or system message that opened the turn. */
  starter?: ThreadMessage;
}

export function isStarter(message: ThreadMessage): boolean {
  return isUserOrSystemRole(message.role);
}

/** The newest turn: its reply with the message that it answers, or a message without a reply. */
export function lastAssistantAndStarter(messages: readonly ThreadMessage[]): TurnAnchor {
  const starterIndex = messages.findLastIndex(isStarter);
  const starter = messages[starterIndex];
  const assistant = messages.at(-1);
  if (!starter || !assistant || assistant === starter) return { starter };
  const answered = messages.findLast(
    (message) => message.id === assistant.reply_to_message_id && isStarter(message),
  );
  return { assistant, starter: answered ?? starter };
}

/** Whether the newest turn is over for good. */
export function lastPromptHasOutcome(messages: readonly ThreadMessage[]): boolean {
  const index = messages.findLastIndex(isStarter);
  const starterId = messages[index]?.id;
  return messages
    .slice(index + 1)
    .some((reply) => starterId && reply.reply_to_message_id === starterId && reply.turn_outcome);
}
