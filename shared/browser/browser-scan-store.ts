const scanLastsMs = 900_000;

/** What a tab was last seen to have. */
export interface BrowserScan {
  /** Embedded documents by the names that refs begin with, such as "f1". */
  frames: Map<string, string>;
  /** Refs count on through all documents of the tab. */
  lastRef: number;
  /** Where something was last pressed or typed; undefined for the page's own document. */
  activeFrameId?: string;
}

/** Remembers for each tab what its refs mean. */
export class BrowserScanStore {
  private readonly scans = new Map<string, { scan: BrowserScan; usedAt: number }>();

  constructor(private readonly now = Date.now) {}

  of({ sessionId, browserTabId }: { sessionId: string; browserTabId: string }): BrowserScan {
    const now = this.now();
    for (const [key, { usedAt }] of this.scans) {
      if (now - usedAt > scanLastsMs) this.scans.delete(key);
    }
    const key = `${sessionId} ${browserTabId}`;
    const scan = this.scans.get(key)?.scan ?? { frames: new Map(), lastRef: 0 };
    this.scans.set(key, { scan, usedAt: now });
    return scan;
  }
}
