import { z } from "zod";
import { takeTurns } from "#shared/device/take-turns.ts";
import { findOccurrences, searchPattern } from "#shared/sync/find-occurrences.ts";
import { type DescribeToolCall, searchTextTiers } from "#shared/sync/search-text.ts";
import type { SearchPage, ThreadSearchRow } from "#shared/types/find.ts";
import type { Database } from "../../database.ts";
import type { ServiceParts } from "../../parts.ts";

export const searchRequest = z.object({
  query: z.string().default(""),
  cursor: z.coerce.number().int().optional(),
  limit: z.coerce.number().int().min(1).max(200).default(50),
  includeExpanded: z.string().optional(),
});

type SearchRequest = z.infer<typeof searchRequest>;
type SearchParts = Pick<ServiceParts, "database" | "rows">;

/** As many as are searched at the same time. */
const maxKeptThreads = 8;

/** A reply may have many calls with long answers. */
const messagesReadTogether = 20;

/** A message has fewer. */
const maxSegments = 1_000_000;

/** The labels of calls are the page's, so here a call goes by the name of its tool. */
const describeToolCall: DescribeToolCall = ({ name = "", errorText, result }) => {
  const outcome = errorText || (typeof result === "string" ? result : result?.content);
  return { label: String(name), outcome: typeof outcome === "string" ? outcome : "" };
};

interface SearchedSegment {
  /** What is told of it. */
  columns: Omit<ThreadSearchRow, "tier" | "search_text">;
  type: string;
  content: string;
  /** A number that is higher for a newer one. Of its texts, the one that always shows stands above the other. */
  position: number;
  /** Parsing is most of the work, and every key that is typed asks again. */
  texts?: ReturnType<typeof searchTextTiers>;
}

/** The segments of a thread. Those that no search has reached yet are not read. */
class SearchedThread {
  private readonly segments: SearchedSegment[] = [];
  private readTo = Number.MAX_SAFE_INTEGER;

  constructor(
    private readonly database: Database,
    readonly threadId: string,
    private readonly isExpanded: boolean,
  ) {}

  *newestFirst(): Generator<SearchedSegment> {
    for (let place = 0; place < this.segments.length || this.readOn(); place++) {
      yield this.segments[place] as SearchedSegment;
    }
  }

  /** Until there is another segment; false when there is none. */
  private readOn(): boolean {
    const known = this.segments.length;
    while (this.segments.length === known) {
      const messages = this.database.all(
        `SELECT id, global_message_order AS place FROM messages
         WHERE thread_id = ? AND global_message_order < ?
         ORDER BY global_message_order DESC LIMIT ${messagesReadTogether}`,
        [this.threadId, this.readTo],
      );
      if (messages.length === 0) return false;
      this.readTo = Number(messages.at(-1)?.place);
      this.segments.push(...this.segmentsOf(messages.map(({ id }) => id as string)));
    }
    return true;
  }

  /** Of what shows only in opened rows nothing is read unless it is asked for: it is the larger part by far. */
  private segmentsOf(messageIds: string[]): SearchedSegment[] {
    const rows = this.database.all(
      `SELECT s.thread_id, s.message_id, s.id AS segment_id, s."order" AS segment_order,
         m.turn_order, m.created_at AS message_created_at, m.role, s.type,
         CASE WHEN s.type = 'tool_call' AND NOT ?3 AND json_valid(s.content)
           THEN json_object('name', s.content ->> 'name') ELSE s.content END AS content,
         m.global_message_order * ${2 * maxSegments} + s."order" * 2 AS position
       FROM json_each(?1) found CROSS JOIN messages m ON m.id = found.value
         CROSS JOIN segments s ON s.message_id = m.id AND s.thread_id = ?2
       WHERE ?3 OR s.type NOT IN ('thinking', 'summary')
       ORDER BY position DESC`,
      [JSON.stringify(messageIds), this.threadId, Number(this.isExpanded)],
    );
    return rows.map(({ type, content, position, ...columns }) => {
      return { type, content, position, columns } as unknown as SearchedSegment;
    });
  }
}

/** Finds the segments of a thread in whose visible text a query stands, the newest first. */
class SegmentSearch {
  /** Those that were searched last, as they still are. */
  private readonly threads = new Map<string, SearchedThread>();

  constructor(private readonly parts: SearchParts) {
    parts.rows.onChange((write) => {
      if (write && write.table !== "segments") return;
      const threadId = (write?.after ?? write?.before)?.thread_id;
      for (const [key, thread] of this.threads) {
        if (!write || thread.threadId === threadId) this.threads.delete(key);
      }
    });
  }

  async page(
    threadId: string,
    { query, cursor = Number.MAX_SAFE_INTEGER, limit, includeExpanded }: SearchRequest,
  ): Promise<SearchPage<ThreadSearchRow>> {
    const results: ThreadSearchRow[] = [];
    const mayShow = quickLookFor(query);
    let nextCursor: string | null = null;
    const letOthers = takeTurns();
    for (const segment of this.threadOf(threadId, includeExpanded === "1").newestFirst()) {
      await letOthers();
      const { columns, content, position, type } = segment;
      if (position >= cursor || !mayShow(content)) continue;
      segment.texts ??= searchTextTiers({ type, content, role: columns.role }, describeToolCall);
      for (const { tier, text } of segment.texts) {
        const place = position + Number(tier === "always");
        if (place >= cursor || findOccurrences(text, query).length === 0) continue;
        if (results.length === limit) return { results, nextCursor, exhausted: false };
        results.push({ ...columns, tier, search_text: text });
        nextCursor = String(place);
      }
    }
    return { results, nextCursor: null, exhausted: true };
  }

  private threadOf(threadId: string, isExpanded: boolean): SearchedThread {
    const key = `${threadId},${isExpanded}`;
    const thread =
      this.threads.get(key) ?? new SearchedThread(this.parts.database, threadId, isExpanded);
    this.threads.delete(key);
    this.threads.set(key, thread);
    const [oldest] = this.threads.keys();
    if (oldest && this.threads.size > maxKeptThreads) this.threads.delete(oldest);
    return thread;
  }
}

/**
 * Spares most segments the parsing. Words are shown as they are stored, but for marks within them, for
 * links and named characters, of which only the parser knows what shows, and for words in one sign, as "㈱".
 */
function quickLookFor(query: string): (content: string) => boolean {
  const words = query.match(/[\p{L}\p{N}]+/gu) ?? [];
  const patterns = words.map((word) => searchPattern(word, "*_~`\\\\"));
  return (content) =>
    /[\]&\u3220-\u3243]/.test(content) || patterns.every((pattern) => content.search(pattern) >= 0);
}

const searches = new WeakMap<SearchParts, SegmentSearch>();

export function searchSegments(parts: SearchParts, ...asked: Parameters<SegmentSearch["page"]>) {
  const search = searches.get(parts) ?? new SegmentSearch(parts);
  searches.set(parts, search);
  return search.page(...asked);
}
