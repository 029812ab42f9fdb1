import { cancelledText } from "#shared/types/chat.ts";
import type { UserMessage } from "../rows/message-rows.ts";
import type { AdmissionParts } from "./admission.ts";
import type { LedgerEntry, TurnState } from "./turn-ledger.ts";

/** Stops the turns of all messages that are meant. Those that wait can still start by a post. */
export function endTurns(
  { database, ledger, queue, recorder, rows }: AdmissionParts,
  isMeant: (message: UserMessage) => boolean,
): void {
  const meant = (...states: TurnState[]): LedgerEntry[] => {
    const entries = states.flatMap((state) => ledger.all(state));
    return entries.filter(({ messageId }) => {
      const message = rows.messages.userMessage(messageId);
      return message !== null && isMeant(message);
    });
  };
  // First, or they would begin at the end of what runs.
  database.transaction(() => {
    for (const { messageId, threadId } of meant("waiting", "expected")) {
      ledger.setState(messageId, "unwanted");
      recorder.settleIntent(threadId);
    }
  });
  for (const { threadId } of meant("running", "asking")) {
    queue.openTurn(threadId)?.stop(cancelledText);
  }
}
