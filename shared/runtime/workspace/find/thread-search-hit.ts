import type { SearchTier } from "../../../sync/search-text.ts";

/** One place at which the query stands. */
export interface ThreadSearchHit {
  key: string;
  threadId: string;
  messageId: string;
  segmentId: string | null;
  segmentOrder: number;
  turnOrder: number | null;
  messageCreatedAt: number;
  role: string;
  tier: SearchTier;
  text: string;
  range: { start: number; end: number; active?: boolean };
  source: "local" | "remote";
}

/** The newest first; within a segment in the order of reading. */
export function compareThreadSearchHits(a: ThreadSearchHit, b: ThreadSearchHit): number {
  return (
    b.messageCreatedAt - a.messageCreatedAt ||
    Number(b.messageId > a.messageId) - Number(b.messageId < a.messageId) ||
    b.segmentOrder - a.segmentOrder ||
    a.range.start - b.range.start ||
    a.key.localeCompare(b.key)
  );
}
