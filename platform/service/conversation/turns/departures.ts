import { cancelledText } from "#shared/types/chat.ts";
import type { Spaces } from "../../spaces/spaces.ts";
import type { Callers } from "../../sync/callers.ts";
import type { AdmissionParts } from "./admission.ts";
import type { LedgerEntry, TurnState } from "./turn-ledger.ts";

/** Ends what the agent does in a space for somebody who does not belong to it any more. */
export class Departures {
  constructor(
    private readonly parts: AdmissionParts,
    private readonly spaces: Spaces,
    callers: Callers,
  ) {
    callers.onLeave((memberships) => {
      if (memberships.some(({ user_id }) => user_id)) this.settle();
    });
  }

  /** What waits is left first, or it would begin at the end of what runs. Should they come back, it starts by a post. */
  settle(): void {
    const { database, ledger, queue, recorder } = this.parts;
    database.transaction(() => {
      for (const { messageId, threadId } of this.left("waiting", "expected")) {
        ledger.setState(messageId, "unwanted");
        recorder.settleIntent(threadId);
      }
    });
    for (const { threadId } of this.left("running", "asking")) {
      queue.openTurn(threadId)?.stop(cancelledText);
    }
  }

  private left(...states: TurnState[]): LedgerEntry[] {
    const { ledger, rows } = this.parts;
    const entries = states.flatMap((state) => ledger.all(state));
    return entries.filter(({ messageId }) => {
      const message = rows.messages.userMessage(messageId);
      return message && !this.spaces.hasMember(message.spaceId, message.userId);
    });
  }
}
