import type { Cookie, PageEvents, StoredCookie } from "../../contract.ts";

/** What only a live page can do for the storage that it shares with others. */
export interface StorageAccess {
  listCookies(): Promise<StoredCookie[]>;
  setCookie(cookie: Cookie): Promise<void>;
  clearStorage(): Promise<void>;
}

export interface UnseenPage {
  on(name: keyof Pick<PageEvents, "destroyed">, listener: () => void): void;
  close(): void;
}

type Use<Result = unknown> = (page: StorageAccess) => Promise<Result>;

/** An import sets one cookie after the other, and opens no page for each. */
const lastingMs = 1000;

/** The storage of a partition, which lies behind its pages. While it has none, one opens that nobody sees. */
export class PartitionStorage {
  private readonly pages = new Set<StorageAccess>();
  /** What waits for the next page, whoever opens it. */
  private waiting: { use: Use; fail(error: Error): void }[] = [];
  private unseen: UnseenPage | null = null;
  private closing: ReturnType<typeof setTimeout> | undefined;
  private useCount = 0;

  constructor(private readonly openUnseen: () => UnseenPage) {}

  /** Resolves when the page may load, with everything done that has waited for it. */
  async join(page: StorageAccess) {
    for (const { use } of this.waiting.splice(0)) await use(page);
    this.pages.add(page);
  }

  leave(page: StorageAccess) {
    this.pages.delete(page);
  }

  async access<Result>(use: Use<Result>): Promise<Result> {
    this.useCount++;
    clearTimeout(this.closing);
    try {
      const [page] = this.pages;
      return await (page ? use(page) : this.whenOpen(use));
    } finally {
      this.useCount--;
      if (this.useCount === 0) this.closing = setTimeout(() => this.unseen?.close(), lastingMs);
    }
  }

  private whenOpen<Result>(use: Use<Result>): Promise<Result> {
    return new Promise((resolve, reject) => {
      this.waiting.push({ use: (page) => use(page).then(resolve, reject), fail: reject });
      if (this.unseen) return;
      this.unseen = this.openUnseen();
      this.unseen.on("destroyed", () => {
        this.unseen = null;
        const error = new Error("The window has closed meanwhile.");
        for (const { fail } of this.waiting.splice(0)) fail(error);
      });
    });
  }
}
