import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";

/** Where a page stands among the documents that it has shown. */
export class PageHistory {
  private position = -1;
  private length = 0;
  /** How far the document that comes next lies from the shown one; null for a new address. */
  private steps: number | null = null;
  private movedSteps = 0;
  private beginning: Promise<unknown> | null = null;

  canMove(steps: -1 | 1): boolean {
    const position = this.position + steps;
    return position >= 0 && position < this.length;
  }

  /** False when there is no such document. */
  async move(session: DevToolsSession, steps: -1 | 1): Promise<boolean> {
    const { currentIndex, entries } = await session.send("Page.getNavigationHistory");
    const entry = entries[currentIndex + steps];
    if (!entry) return false;
    this.movedSteps = steps;
    session.tell("Page.navigateToHistoryEntry", { entryId: entry.id });
    return true;
  }

  start(navigationType: string) {
    const isNew = navigationType === "differentDocument";
    this.steps = isNew ? null : navigationType.startsWith("history") ? this.movedSteps : 0;
    this.movedSteps = 0;
  }

  /** Holds until Chromium has told how things are. */
  arrive() {
    this.position = Math.max(0, this.position + (this.steps ?? 1));
    if (this.steps === null) this.length = this.position + 1;
  }

  async read(session: DevToolsSession) {
    try {
      // The empty document that every page begins with is none to go back to.
      // Asked for twice, it would take along what the page itself has added meanwhile.
      this.beginning ??= session.send("Page.resetNavigationHistory").catch(() => {});
      await this.beginning;
      const { currentIndex, entries } = await session.send("Page.getNavigationHistory");
      this.position = currentIndex;
      this.length = entries.length;
    } catch {
      // The page is gone, or already leaves again.
    }
  }
}
