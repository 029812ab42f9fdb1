/** Which tabs the agent uses, and which threads have used them. */
export class AiBusyTracker {
  private readonly calls = new Map<string, number>();
  private readonly threads = new Map<string, Set<string>>();

  markAiBusy(tabId: string) {
    this.calls.set(tabId, (this.calls.get(tabId) ?? 0) + 1);
  }

  clearAiBusy(tabId: string) {
    const left = (this.calls.get(tabId) ?? 0) - 1;
    if (left > 0) this.calls.set(tabId, left);
    else this.calls.delete(tabId);
  }

  isAiBusy(tabId: string): boolean {
    return this.calls.has(tabId);
  }

  associateTabWithThread(tabId: string, threadId: string) {
    this.threads.set(tabId, (this.threads.get(tabId) ?? new Set()).add(threadId));
  }

  /** Between two calls of a reply its tabs are still in use. */
  isUsedBy(tabId: string, streamingThreadIds: ReadonlySet<string>): boolean {
    return [...(this.threads.get(tabId) ?? [])].some((id) => streamingThreadIds.has(id));
  }

  forgetThreadsBut(streamingThreadIds: ReadonlySet<string>) {
    for (const tabId of this.threads.keys()) {
      if (!this.isUsedBy(tabId, streamingThreadIds)) this.threads.delete(tabId);
    }
  }
}
