/*
 * Joins simultaneous requests for one tab into a single creation. The creation under way is kept
 * by tab id with its owner, and later callers share its promise. Once it settles the entry goes,
 * and callers must pass the tab's status as `open` to prevent another.
 */
import type { EngineTabIdentity, EngineTabStatus } from "#shared/types/browser-engine.ts";

type TabOwner = Pick<EngineTabIdentity, "browserTabId" | "sessionId" | "profileId">;

/** Makes each tab once, however many ask for it: a client that has loaded anew does so for all that are open. */
export class TabCreations {
  private readonly running = new Map<
    string,
    { owner: TabOwner; status: Promise<EngineTabStatus> }
  >();

  async createOnce(
    wanted: TabOwner,
    open: EngineTabStatus | null,
    create: () => Promise<EngineTabStatus>,
  ): Promise<EngineTabStatus> {
    const { browserTabId } = wanted;
    const running = this.running.get(browserTabId);
    const owner = open ?? running?.owner;
    // Checked before anything is shared, so a request with another session or profile throws.
    if (owner) requireSameOwner(owner, wanted);
    if (open) return open;
    if (running) return running.status;
    // The cleanup runs asynchronously, hence after the entry is set below. It runs on failure too,
    // so a later request can try again.
    const status = create().finally(() => this.running.delete(browserTabId));
    this.running.set(browserTabId, { owner: wanted, status });
    return status;
  }
}

function requireSameOwner(owner: TabOwner, { browserTabId, sessionId, profileId }: TabOwner) {
  if (owner.sessionId !== sessionId || owner.profileId !== profileId)
    throw new Error(`Browser tab ${browserTabId} exists with different identity`);
}
