/*
 * Joins a question sent by callback to an answer that comes back later by another way, as one
 * promise that an id check guards.
 */
import type { Mention } from "#shared/types/mention.ts";
import type { MentionSearchResponse } from "#shared/types/report.ts";

/** Asks a panel's opener what can be mentioned. Only the newest request gets its answer. */
export class MentionRequests {
  static readonly timeoutMs = 3000;

  private lastId = 0;
  private resolve: ((results: Mention[]) => void) | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  search(ask: (requestId: number) => void): Promise<Mention[]> {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.settle([]), MentionRequests.timeoutMs);
    return new Promise((resolve) => {
      this.resolve = resolve;
      // The resolver is in place before this, so even an answer given during the call is not lost.
      ask(++this.lastId);
    });
  }

  take(response: MentionSearchResponse | null) {
    if (response?.requestId === this.lastId) this.settle(response.results);
  }

  /**
   * With the resolver gone after the first call, later ones change nothing.
   */
  settle(results: Mention[]) {
    clearTimeout(this.timer);
    this.resolve?.(results);
    this.resolve = null;
  }
}
