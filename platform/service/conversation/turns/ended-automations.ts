import { flatInput } from "../../ai-safety/call-fields.ts";
import type { RowWrite } from "../../sync/synced-rows.ts";
import type { AdmissionParts } from "./admission.ts";
import { endTurns } from "./end-turns.ts";
import type { TurnState } from "./turn-ledger.ts";

const open: TurnState[] = ["running", "asking"];

/** Ends what the agent does for an automation that somebody deletes or switches off meanwhile. */
export class EndedAutomations {
  constructor(private readonly parts: AdmissionParts) {
    parts.rows.synced.onChange((write) => {
      if (write?.table === "automations") this.follow(write);
    });
  }

  private follow({ id, before, after }: RowWrite) {
    if (before?.enabled !== 1 || after?.enabled === 1) return;
    const { rows, timers } = this.parts;
    const runs = this.runsOf(id);
    if (runs.size === 0) return;
    // The change is still being written, and may be taken back.
    timers.after(0, () => {
      if (rows.synced.read("automations", id)?.enabled === 1) return;
      endTurns(this.parts, (message) => runs.has(message.id));
    });
  }

  /** Without one that has asked for the end itself, to have been the last. */
  private runsOf(automationId: string): Set<string> {
    const { ledger, queue, rows } = this.parts;
    const entries = open.flatMap((state) => ledger.all(state));
    const runs = entries.filter(({ messageId, threadId }) => {
      if (rows.messages.userMessage(messageId)?.automation?.id !== automationId) return false;
      const { name, input, status } = queue.openTurn(threadId)?.reply.openCall?.content ?? {};
      const asks = name === "automation" && status === "running";
      return !asks || flatInput(input ?? {}).action === "run";
    });
    return new Set(runs.map(({ messageId }) => messageId));
  }
}
