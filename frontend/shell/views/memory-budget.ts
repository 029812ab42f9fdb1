/** Kilobytes by the id of a tab. */
export type MemoryFigures = Record<string, number>;

export interface DiscardCandidate {
  kind: "app" | "browser" | "panel";
  tabId: string;
  lastActiveAt: number;
}

/** Who has views that can be given up: the tabs of one kind in a window. */
export interface MemoryBudgetParticipant {
  listDiscardCandidates(): DiscardCandidate[];
  /** The tab stays, and gets its page back when it is shown. */
  discardView(tabId: string): void;
  pollMemory(): MemoryFigures;
}

export interface Eviction {
  tabId: string;
  kind: DiscardCandidate["kind"];
  kb: number;
}

/** Gives up hidden pages of all windows when somebody asks for room, the longest unseen first. */
export class MemoryBudget {
  private readonly participants = new Set<MemoryBudgetParticipant>();

  registerManager(participant: MemoryBudgetParticipant) {
    this.participants.add(participant);
  }

  unregisterManager(participant: MemoryBudgetParticipant) {
    this.participants.delete(participant);
  }

  totalWorkingSetKb(): number {
    const figures = Array.from(this.participants, (participant) => participant.pollMemory());
    return figures.flatMap(Object.values).reduce((sum, kb) => sum + kb, 0);
  }

  evictTo(targetKb: number): Eviction[] {
    let current = this.totalWorkingSetKb();
    const candidates = [...this.participants]
      .flatMap((owner) => owner.listDiscardCandidates().map((tab) => ({ owner, ...tab })))
      .sort((a, b) => a.lastActiveAt - b.lastActiveAt);
    const evictions: Eviction[] = [];
    for (const { owner, tabId, kind } of candidates) {
      if (current <= targetKb) break;
      const kb = owner.pollMemory()[tabId] ?? 0;
      owner.discardView(tabId);
      current -= kb;
      evictions.push({ tabId, kind, kb });
    }
    return evictions;
  }
}
