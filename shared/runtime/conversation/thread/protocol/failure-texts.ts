import { streamStillActiveText } from "../../../../types/chat.ts";

const handoffPhrases = [
  "Watch failed",
  "reconnect via GET /chat/watch/:threadId",
  streamStillActiveText,
];

/** Whether an error only says that the turn has to be followed through a watch. */
export function isWatchHandoffText(text: string): boolean {
  return handoffPhrases.some((phrase) => text.includes(phrase));
}

export function isAuthFailureText(text: string): boolean {
  return /(?<![a-z])(permissions?|unauthorized|auth|authentication|authorization|log ?in)(?![a-z])/i.test(
    text,
  );
}
