import { findOccurrences, searchPattern } from "../../../sync/find-occurrences.ts";
import { searchTextTiers } from "../../../sync/search-text.ts";
import { plainToolLabel, toolResultText } from "../../../tools/tool-labels.ts";
import type { ThreadSearchRow } from "../../../types/find.ts";
import type { ThreadMessage } from "../../conversation/thread/records/messages.ts";
import {
  isToolCall,
  type Segment,
  toStoredSegmentContent,
} from "../../conversation/thread/records/segments.ts";
import type { ThreadSearchHit } from "./thread-search-hit.ts";

// The markdown parser comes with this file, so a store takes it by `import()`.

const THREAD_SEARCH_INDEX_BATCH = 40;
const localRowLimit = 200;

type TierText = ReturnType<typeof searchTextTiers>[number];

/**
 * A segment is never changed in place, so its texts are right for as long as it lives, and go with it:
 * nothing of a deleted message or of an incognito thread stays behind.
 */
const index = new WeakMap<Segment, TierText[]>();

interface LocalSearch {
  threadId: string;
  messages: readonly ThreadMessage[];
  query: string;
  includeExpanded: boolean;
  signal: AbortSignal;
}

/** Searches from the newest message back, and indexes on its way, with a pause after each batch. */
export async function searchThreadIndex(search: LocalSearch): Promise<ThreadSearchHit[]> {
  const { messages, query, includeExpanded, signal } = search;
  const pattern = searchPattern(query.trim());
  const rows: ThreadSearchRow[] = [];
  let indexed = 0;
  for (const message of messages.toReversed()) {
    for (const [position, segment] of message.segments.entries()) {
      let texts = index.get(segment);
      if (!texts) {
        if (++indexed % THREAD_SEARCH_INDEX_BATCH === 0) {
          await new Promise((resolve) => setTimeout(resolve));
          signal.throwIfAborted();
        }
        texts = tierTextsOf(segment, message.role);
        index.set(segment, texts);
      }
      for (const { tier, text } of texts) {
        if ((tier === "expanded" && !includeExpanded) || text.search(pattern) < 0) continue;
        rows.push({
          thread_id: search.threadId,
          message_id: message.id,
          segment_id: segment.segmentId ?? null,
          segment_order: segment.order ?? position,
          turn_order: message.turn_order ?? null,
          message_created_at: message.created_at ?? 0,
          role: message.role,
          tier,
          search_text: text,
        });
      }
    }
    if (rows.length >= localRowLimit) break;
  }
  return threadSearchHits(rows, query, "local");
}

export function threadSearchHits(
  rows: readonly ThreadSearchRow[],
  query: string,
  source: ThreadSearchHit["source"],
): ThreadSearchHit[] {
  return rows.flatMap((row) =>
    findOccurrences(row.search_text, query).map((range) => ({
      key: `${row.message_id}:${row.segment_order}:${row.tier}:${range.start}`,
      threadId: row.thread_id,
      messageId: row.message_id,
      segmentId: row.segment_id,
      segmentOrder: row.segment_order,
      turnOrder: row.turn_order,
      messageCreatedAt: row.message_created_at,
      role: row.role,
      tier: row.tier,
      text: row.search_text,
      range,
      source,
    })),
  );
}

function tierTextsOf(segment: Segment, role: string): TierText[] {
  const call = isToolCall(segment) ? segment : null;
  const content = toStoredSegmentContent(segment);
  return searchTextTiers({ type: segment.type, content, role }, () => ({
    label: call ? plainToolLabel(call) : "",
    outcome: call ? toolResultText(call) : "",
  }));
}
