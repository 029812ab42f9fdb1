/*
 * Turns the results of a web search, in whichever of several shapes they come, into one list of
 * citations, and words the title of the search from their number. Citations in the call's meta
 * take precedence over its result. A result may be JSON text, a bare array, a record with a list,
 * a record with content blocks, or a single page, and the shapes are tried in turn until one fits.
 */
import { plural, t } from "@lingui/core/macro";
import { isRecord, listOf, parseJson, recordOf, textOf } from "../json.ts";
import {
  isRunningToolCall,
  type ToolCallSegment,
} from "../runtime/conversation/thread/records/segments.ts";
import type { JsonRecord } from "../types/chat.ts";
import { callStateOf } from "./call-state.ts";
import { labelText, withEllipsis } from "./label-text.ts";

export interface WebCitation {
  url: string;
  title?: string;
  citedText?: string;
}

const citedTextChars = 500;
const resultBlockTypes: unknown[] = ["web_search_result", "web_search_tool_result"];

/**
 * With the query "cats", a running call reads `Searching "cats"`, and one with two citations
 * `Searching "cats": 2 results`. Citations are counted before the state is looked at, so a call
 * that isn't done still shows what it found.
 */
export function webSearchTitle(call: ToolCallSegment): string {
  const query = labelText(call.input.query);
  if (isRunningToolCall(call)) return query ? t`Searching "${query}"` : t`Searching the web`;
  const count = toolCallCitations(call).length;
  // It has looked nowhere, so it can't say that there is nothing.
  if (count === 0 && callStateOf(call) !== "done") {
    return query ? t`Search "${query}"` : t`Search the web`;
  }
  if (count === 0) return query ? t`Searching "${query}": no results` : t`Searching the web`;
  const results = plural(count, { one: "# result", other: "# results" });
  return query ? t`Searching "${query}": ${results}` : t`Found ${results}`;
}

export function toolCallCitations({ meta, result }: ToolCallSegment): WebCitation[] {
  const given = listOf(meta?.citations);
  // The result is read only when meta lists nothing at all. Entries there that lack a url are
  // dropped without falling back to it.
  if (given.length === 0) return citationsFromResult(result);
  return citationsOf(given.filter((entry) => textOf(recordOf(entry).url)));
}

/** Every provider of search answers in a form of its own. */
export function citationsFromResult(result: unknown): WebCitation[] {
  const value = typeof result === "string" ? parseJson(result) : result;
  if (!isRecord(value)) return citationsOf(listOf(value));
  // An empty array is still a list, so `results: []` ends the search with no citations, and
  // `content` is not read.
  const list = [value.results, value.citations].find(Array.isArray);
  if (list) return citationsOf(list);
  const found = citationsFromContent(value.content);
  return found.length === 0 && textOf(value.url) ? citationsOf([value]) : found;
}

/**
 * Highlights and text are cut at 500 characters; a summary or snippet is returned whole.
 */
export function citedTextOf(entry: JsonRecord): string | undefined {
  const quoted = textOf(listOf(entry.highlights)[0]) ?? (textOf(entry.text) || undefined);
  if (quoted !== undefined) return withEllipsis(quoted, citedTextChars);
  return firstText(entry.summary, entry.snippet, entry.citedText, entry.cited_text);
}

function citationsFromContent(content: unknown): WebCitation[] {
  // Content that is text goes back through the parser, as it may be JSON in one of the same
  // shapes.
  if (typeof content === "string") return citationsFromResult(content);
  const blocks = listOf(content);
  const results = citationsOf(
    blocks.filter((block) => resultBlockTypes.includes(recordOf(block).type)),
  );
  return results.length > 0 ? results : citationsOf(blocks);
}

function citationsOf(entries: readonly unknown[]): WebCitation[] {
  return entries.filter(isRecord).flatMap((entry) => {
    const url = firstText(entry.url, entry.href, entry.link);
    return url ? [{ url, title: textOf(entry.title), citedText: citedTextOf(entry) }] : [];
  });
}

function firstText(...values: unknown[]): string | undefined {
  return values.find((value) => typeof value === "string");
}
