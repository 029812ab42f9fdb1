import { plural, t } from "@lingui/core/macro";
import type { AppRuntime } from "../../app-runtime.ts";
import { expectOkResponse } from "../../ground/api/responses.ts";
import { countUnstoredWork } from "../../ground/page/unstored-work.ts";
import { countWaitingWork } from "../../session/waiting-work.ts";
import { dataClearedKey } from "./data-cleared-key.ts";

/** So long may changes take to reach the service. */
const uploadMs = 10_000;
const pollMs = 200;

/** What the service does not have: words that are typed and not sent, and the texts that unsaved edits belong to. */
const ownTables = ["unsent_entries", "edited_texts", "browser_tab_state_secret"];

/**
 * Has all windows of the user sync from nothing. This page must load anew afterwards; the others do so by themselves.
 * Fails before anything is cleared while the service does not have it all, or is not there to send it again.
 */
export async function clearLocalData(runtime: AppRuntime): Promise<void> {
  const { api, baseStorage, db, syncStatus, unsent } = runtime;
  if (syncStatus.isPausing) syncStatus.retryConnection();
  const giveUpAt = Date.now() + uploadMs;
  for (;;) {
    const left = await countWaiting(runtime);
    if (left === 0) {
      const answer = api.rpc.get("/sync/generation", {}, { signal: AbortSignal.timeout(uploadMs) });
      await expectOkResponse(answer).catch(() => {
        throw new Error(t`The service does not answer`);
      });
      await unsent.flush();
      // False when something was written meanwhile.
      if (await db.clearAllBut(ownTables)) break;
    }
    if (Date.now() >= giveUpAt) throw new Error(missingText(left || 1));
    await new Promise((resolve) => setTimeout(resolve, pollMs));
  }
  baseStorage.set(dataClearedKey(runtime), String(Date.now()));
}

async function countWaiting(runtime: AppRuntime): Promise<number> {
  const { messages, changes } = await countWaitingWork(runtime, runtime.session.user?.id ?? "");
  return messages + changes + (await countUnstoredWork(runtime));
}

function missingText(count: number): string {
  return plural(count, {
    one: "# change is not uploaded yet",
    other: "# changes are not uploaded yet",
  });
}
