import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import { fromPageUrl } from "#shared/url/scheme-url.ts";
import { withoutLogin } from "#shared/url/without-login.ts";
import type { PageHistory as History } from "../../contract.ts";
import { sourceScheme } from "../../load-error.ts";

/**
 * Where a page stands among the documents that it has shown. Of those before it was opened anew Chromium knows
 * nothing: they are loaded again when it is their turn.
 */
export class PageHistory {
  private position = -1;
  private length = 0;
  /** Chromium's own, as it has told them last. */
  private addresses: string[] = [];
  private earlier: string[] = [];
  /** What the page adds itself takes their place. */
  private later: string[] = [];
  /** Comes with the next document. */
  private restored: History | null = null;
  /** How far the document that comes next lies from the shown one; null for a new address. */
  private steps: number | null = null;
  private movedSteps = 0;
  /** Chromium may tell of a document before it counts it. */
  private isCounted = true;
  /** False when it is not yet possible. */
  private beginning: Promise<boolean> | null = null;

  get all(): History {
    const addresses = [...this.earlier, ...this.addresses, ...this.later];
    return { addresses, position: this.earlier.length + this.position };
  }

  canMove(steps: -1 | 1): boolean {
    const position = this.position + steps;
    return (position >= 0 && position < this.length) || this.beyond(steps) !== null;
  }

  /** So many steps from the shown one; empty where there is none. */
  addressAt(steps: number): string {
    const { addresses, position } = this.all;
    return addresses[position + steps] ?? "";
  }

  /** False when Chromium has no such document. */
  async move(session: DevToolsSession, steps: -1 | 1): Promise<boolean> {
    const { currentIndex, entries } = await session.send("Page.getNavigationHistory");
    const entry = entries[currentIndex + steps];
    if (!entry) return false;
    this.movedSteps = steps;
    session.tell("Page.navigateToHistoryEntry", { entryId: entry.id });
    return true;
  }

  /** The next step from here, when it leads to what Chromium doesn't know. */
  beyond(steps: -1 | 1): History | null {
    const { addresses, position } = this.restored ?? this.all;
    const next = { addresses, position: position + steps };
    const isBeyond = this.restored ? addresses[next.position] !== undefined : this.hasBeyond(steps);
    return isBeyond ? next : null;
  }

  goOnFrom(history: History) {
    this.restored = history;
  }

  /** Nothing has come of it, or another load came first. */
  forget(history: History) {
    if (this.restored === history) this.restored = null;
  }

  start(navigationType: string) {
    const isNew = navigationType === "differentDocument";
    this.steps = isNew ? null : navigationType.startsWith("history") ? this.movedSteps : 0;
    this.movedSteps = 0;
  }

  /** Holds until Chromium has told how things are. */
  arrive() {
    this.isCounted = false;
    if (this.restored) return this.begin(this.restored);
    this.position = Math.max(0, this.position + (this.steps ?? 1));
    if (this.steps === null) this.length = this.position + 1;
  }

  /** The document runs scripts. */
  hearDocument() {
    this.isCounted = true;
  }

  async read(session: DevToolsSession) {
    if (!this.isCounted) return;
    // The empty document that every page begins with is none to go back to.
    // Asked for twice, it would take along what the page itself has added meanwhile.
    this.beginning ??= session.send("Page.resetNavigationHistory").then(
      () => true,
      () => false,
    );
    const { beginning } = this;
    const hasBegun = await beginning;
    if (!hasBegun && this.beginning === beginning) this.beginning = null;
    if (!hasBegun) return;
    try {
      const { currentIndex, entries } = await session.send("Page.getNavigationHistory");
      // The page has been led elsewhere meanwhile.
      if (this.beginning !== beginning) return;
      this.position = currentIndex;
      this.length = entries.length;
      this.addresses = entries.map(({ url, userTypedURL }) =>
        // Else it is the same for a page and its source.
        withoutLogin(fromPageUrl(userTypedURL.startsWith(sourceScheme) ? userTypedURL : url)),
      );
      if (entries.length > 1) this.later = [];
    } catch {
      // The page is gone, or already leaves again.
    }
  }

  private begin({ addresses, position }: History) {
    this.restored = null;
    this.beginning = null;
    this.earlier = addresses.slice(0, position);
    this.later = addresses.slice(position + 1);
    this.addresses = addresses.slice(position, position + 1);
    this.position = 0;
    this.length = 1;
  }

  private hasBeyond(steps: -1 | 1): boolean {
    if (steps < 0) return this.position <= 0 && this.earlier.length > 0;
    return this.position === this.length - 1 && this.later.length > 0;
  }
}
