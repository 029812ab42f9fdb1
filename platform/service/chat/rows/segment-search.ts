import { z } from "zod";
import {
  type DescribeToolCall,
  findOccurrences,
  searchTextTiers,
} from "#shared/sync/search-text.ts";
import type { SearchPage, ThreadSearchRow } from "#shared/types/find.ts";
import type { ServiceParts } from "../../parts.ts";

const maxKeptTexts = 50_000;

export const searchRequest = z.object({
  query: z.string().default(""),
  cursor: z
    .string()
    .regex(/^\d+:\d+:(always|expanded):.+$/)
    .optional(),
  limit: z.coerce.number().int().min(1).max(200).default(50),
  includeExpanded: z.string().optional(),
});

type Candidate = Omit<ThreadSearchRow, "tier" | "search_text"> & { type: string; content: string };
type Place = [messageTime: number, messageId: string, segmentOrder: number];
type SearchParts = Pick<ServiceParts, "database" | "rows">;

/** The labels of calls are the page's, so here a call goes by the name of its tool. */
const describeToolCall: DescribeToolCall = ({ name = "", errorText, result }) => {
  const outcome = errorText || (typeof result === "string" ? result : result?.content);
  return { label: String(name), outcome: typeof outcome === "string" ? outcome : "" };
};

/** Finds the segments of one thread in whose visible text a query stands, the newest first. */
class SegmentSearch {
  /** Parsing is most of the work, and every key that is typed asks again. */
  private readonly texts = new Map<string, ReturnType<typeof searchTextTiers>>();
  /** The thread that was searched last. In a long one, reading it takes longer than all else. */
  private latest: { version: string; rows: Candidate[] } | null = null;

  constructor(private readonly parts: SearchParts) {}

  page(threadId: string, request: z.infer<typeof searchRequest>): SearchPage<ThreadSearchRow> {
    const results: ThreadSearchRow[] = [];
    const mayShow = quickLookFor(request.query);
    for (const row of this.rowsBehind(threadId, mayShow, request.cursor)) {
      if (row.tier === "expanded" && request.includeExpanded !== "1") continue;
      if (findOccurrences(row.search_text, request.query).length === 0) continue;
      const last = results[request.limit - 1];
      if (last) return { results, nextCursor: cursorOf(last), exhausted: false };
      results.push(row);
    }
    return { results, nextCursor: null, exhausted: true };
  }

  private *rowsBehind(
    threadId: string,
    mayShow: (content: string) => boolean,
    cursor = "",
  ): Generator<ThreadSearchRow> {
    const [time, order, lastTier, ...id] = cursor.split(":");
    const place: Place = [Number(time), id.join(":"), Number(order)];
    for (const { type, content, ...columns } of this.candidatesOf(threadId)) {
      if (cursor && isNewer(columns, place)) continue;
      if (!mayShow(content)) continue;
      const isAtCursor = columns.message_id === place[1] && columns.segment_order === place[2];
      for (const { tier, text } of this.textsOf(type, content, columns.role)) {
        if (isAtCursor && (tier === "always" || lastTier === "expanded")) continue;
        yield { ...columns, tier, search_text: text };
      }
    }
  }

  /** The newest first. */
  private candidatesOf(threadId: string): Candidate[] {
    const { database, rows } = this.parts;
    const version = [
      threadId,
      rows.lastVersionOf("segments"),
      rows.lastVersionOf("messages"),
    ].join();
    if (this.latest?.version !== version) {
      const found = database.all(
        `SELECT s.thread_id, s.message_id, s.id AS segment_id, s."order" AS segment_order,
           m.turn_order, m.created_at AS message_created_at, m.role, s.type, s.content
         FROM segments s CROSS JOIN messages m ON m.id = s.message_id
         WHERE s.thread_id = ? AND m.thread_id = s.thread_id
         ORDER BY m.created_at DESC, m.id DESC, s."order" DESC`,
        [threadId],
      );
      this.latest = { version, rows: found as unknown as Candidate[] };
    }
    return this.latest.rows;
  }

  private textsOf(type: string, content: string, role: string) {
    const key = `${type}:${role}:${content}`;
    const texts = this.texts.get(key) ?? searchTextTiers({ type, content, role }, describeToolCall);
    if (this.texts.size >= maxKeptTexts) this.texts.clear();
    this.texts.set(key, texts);
    return texts;
  }
}

/**
 * Spares most segments the parsing. Words are shown as they are stored, but for marks within them, and
 * for links and named characters, of which only the parser knows what shows.
 */
function quickLookFor(query: string): (content: string) => boolean {
  const words = query.match(/[\p{L}\p{N}]+/gu) ?? [];
  const patterns = words.map((word) => new RegExp([...word].join("[*_~`\\\\]*"), "iu"));
  return (content) => /[\]&]/.test(content) || patterns.every((pattern) => pattern.test(content));
}

function isNewer(row: Omit<Candidate, "type" | "content">, [time, id, order]: Place): boolean {
  if (row.message_created_at !== time) return row.message_created_at > time;
  return row.message_id === id ? row.segment_order > order : row.message_id > id;
}

const searches = new WeakMap<SearchParts, SegmentSearch>();

export function searchSegments(parts: SearchParts, ...asked: Parameters<SegmentSearch["page"]>) {
  const search = searches.get(parts) ?? new SegmentSearch(parts);
  searches.set(parts, search);
  return search.page(...asked);
}

function cursorOf(row: ThreadSearchRow): string {
  return [row.message_created_at, row.segment_order, row.tier, row.message_id].join(":");
}
