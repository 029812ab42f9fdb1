import { z } from "zod";
import { findOccurrences, searchPattern } from "#shared/sync/find-occurrences.ts";
import { type DescribeToolCall, searchTextTiers } from "#shared/sync/search-text.ts";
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
type SearchParts = Pick<ServiceParts, "database" | "rows">;

/** The default page of results, and some that turn out not to show the query. */
const rowsReadTogether = 100;

/** The labels of calls are the page's, so here a call goes by the name of its tool. */
const describeToolCall: DescribeToolCall = ({ name = "", errorText, result }) => {
  const outcome = errorText || (typeof result === "string" ? result : result?.content);
  return { label: String(name), outcome: typeof outcome === "string" ? outcome : "" };
};

/** Finds the segments of one thread in whose visible text a query stands, the newest first. */
class SegmentSearch {
  /** Parsing is most of the work, and every key that is typed asks again. */
  private readonly texts = new Map<string, ReturnType<typeof searchTextTiers>>();
  /** What the segments of the thread that was searched last hold, by their places in the table. */
  private latest: { version: string; places: number[]; contents: string[] } | null = null;

  constructor(private readonly parts: SearchParts) {}

  page(threadId: string, request: z.infer<typeof searchRequest>): SearchPage<ThreadSearchRow> {
    const results: ThreadSearchRow[] = [];
    for (const row of this.rowsBehind(threadId, request.query, request.cursor)) {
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
    query: string,
    cursor?: string,
  ): Generator<ThreadSearchRow> {
    const [time, order, lastTier, ...id] = cursor?.split(":") ?? [];
    const last = cursor ? [Number(time), id.join(":"), Number(order)] : [null, null, null];
    for (const { type, content, ...columns } of this.candidatesFor(threadId, query, last)) {
      const isAtCursor = columns.message_id === last[1] && columns.segment_order === last[2];
      for (const { tier, text } of this.textsOf(type, content, columns.role)) {
        if (isAtCursor && (tier === "always" || lastTier === "expanded")) continue;
        yield { ...columns, tier, search_text: text };
      }
    }
  }

  /** The newest first, from the last that was answered on. Only those that are taken are read whole. */
  private *candidatesFor(
    threadId: string,
    query: string,
    last: (string | number | null)[],
  ): Generator<Candidate> {
    const { database } = this.parts;
    const mayShow = quickLookFor(query);
    const { places, contents } = this.contentsOf(threadId);
    const found = places.filter((_, index) => mayShow(contents[index] as string));
    const [sorted] = database.all(
      `SELECT json_group_array(s.rowid ORDER BY m.created_at DESC, m.id DESC, s."order" DESC) AS places
       FROM json_each(?1) found CROSS JOIN segments s ON s.rowid = found.value
         CROSS JOIN messages m ON m.id = s.message_id
       WHERE s.thread_id = ?2 AND m.thread_id = ?2
         AND (?3 IS NULL OR (m.created_at, m.id, s."order") <= (?3, ?4, ?5))`,
      [JSON.stringify(found), threadId, ...last],
    );
    const newestFirst: number[] = JSON.parse(sorted?.places as string);
    for (let start = 0; start < newestFirst.length; start += rowsReadTogether) {
      yield* database.all(
        `SELECT s.thread_id, s.message_id, s.id AS segment_id, s."order" AS segment_order,
           m.turn_order, m.created_at AS message_created_at, m.role, s.type, s.content
         FROM json_each(?) found CROSS JOIN segments s ON s.rowid = found.value
           CROSS JOIN messages m ON m.id = s.message_id
         ORDER BY found.key`,
        [JSON.stringify(newestFirst.slice(start, start + rowsReadTogether))],
      ) as unknown as Candidate[];
    }
  }

  /** As one text: of a long thread, taking over each row by itself would cost more than all else. */
  private contentsOf(threadId: string) {
    const { database, rows } = this.parts;
    const version = `${threadId},${rows.lastVersionOf("segments")}`;
    if (this.latest?.version !== version) {
      const [thread] = database.all(
        `SELECT json_group_array(rowid) AS places, json_group_array(content) AS contents
         FROM segments WHERE thread_id = ?`,
        [threadId],
      );
      const places: number[] = JSON.parse(thread?.places as string);
      this.latest = { version, places, contents: JSON.parse(thread?.contents as string) };
    }
    return this.latest;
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
  const patterns = words.map((word) => searchPattern(word, "*_~`\\\\"));
  return (content) =>
    /[\]&]/.test(content) || patterns.every((pattern) => content.search(pattern) >= 0);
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
