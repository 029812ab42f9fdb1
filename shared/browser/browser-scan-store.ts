const scanLastsMs = 900_000;

/** What a tab was last seen to have. */
export interface BrowserScan {
  /** Embedded documents by the names that refs begin with, such as "f1". */
  frames: Map<string, string>;
  /** Refs count on through all documents of the tab. */
  lastRef: number;
  /** Where something was last pressed or typed; undefined for the page's own document. */
  activeFrameId?: string;
  /** The origin of the page of which the agent was told last. */
  site?: string;
}

/** Remembers for each tab what its refs mean. */
export class BrowserScanStore {
  private readonly scans = new Map<string, { scan: BrowserScan; usedAt: number }>();

  constructor(private readonly now = Date.now) {}

  of({ sessionId, browserTabId }: { sessionId: string; browserTabId: string }): BrowserScan {
    const now = this.now();
    const key = `${sessionId} ${browserTabId}`;
    const last = this.scans.get(key);
    const isFresh = last && now - last.usedAt <= scanLastsMs;
    // What the agent was told outlasts the rest: its call may wait until the user has had lunch.
    const { lastRef = 0, site } = last?.scan ?? {};
    const scan = isFresh ? last.scan : { frames: new Map(), lastRef, site };
    this.scans.set(key, { scan, usedAt: now });
    return scan;
  }
}
