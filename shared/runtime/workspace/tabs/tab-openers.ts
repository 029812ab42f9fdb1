import { action, observable } from "mobx";
import type { OpenTab } from "./open-tab.ts";

/** Which tab of a list has opened which: the one that was active when another was first activated is its opener. */
export class TabOpeners {
  readonly byTabId = observable.map<string, string>();

  /** Null when the opener has closed. */
  of(tabId: string): string | null {
    return this.byTabId.get(tabId) ?? null;
  }

  @action set(tabId: string, openerId: string | null) {
    if (openerId && openerId !== tabId) this.byTabId.set(tabId, openerId);
    else this.forget(tabId);
  }

  @action forget(tabId: string) {
    this.byTabId.delete(tabId);
  }

  @action forgetAll() {
    this.byTabId.clear();
  }

  /** For a tab that has closed. */
  @action prune(tabId: string) {
    for (const [id, openerId] of [...this.byTabId]) {
      if (id === tabId || openerId === tabId) this.forget(id);
    }
  }

  /** Whether one tab has opened the other, or a third has opened both. */
  areRelated(oneId: string, otherId: string): boolean {
    const [ofOne, ofOther] = [this.of(oneId), this.of(otherId)];
    if (oneId === otherId || ofOne === otherId || ofOther === oneId) return true;
    return ofOne !== null && ofOne === ofOther;
  }

  /** Which of the others is active once a tab has left its position: one that it opened, a sibling, its opener, a neighbour. */
  successorOf(tabId: string, position: number, others: readonly OpenTab[]): OpenTab | undefined {
    const openerId = this.of(tabId);
    const openedBy = (id: string | null) =>
      id ? others.find((tab) => this.of(tab.id) === id) : undefined;
    return (
      openedBy(tabId) ??
      openedBy(openerId) ??
      others.find(({ id }) => id === openerId) ??
      others[Math.min(position, others.length - 1)]
    );
  }
}
