import { isRecord, listOf, parseJson, parseRecord, recordOf, textOf } from "../json.ts";
import { localizeServiceUnavailable } from "../runtime/conversation/thread/display/error-texts.ts";
import { labelText } from "./label-text.ts";

const emptyResults = ["", '""', "''", "null", "undefined"];
const searchDetailChars = 160;
/** A preview shows the start of a line, and the patterns for marks are slow on a very long one. */
const previewLineChars = 2000;

/**
 * Code, in which nothing is a mark, or text between a pair of marks. A mark inside a word, a path or
 * a sum is a character like any other: my_file.txt, src/*.ts, 2 * 3.
 */
const markedText =
  /`+([^`]*)`*|(?<![\p{L}\p{N}/*_~])(\*{1,3}|_{1,3}|~{1,2})(?![\s/])(.+?)(?<![\s/])\2(?![\p{L}\p{N}*_~]|\.\w)/gu;

export function isEmptyResult(text: string | null | undefined): boolean {
  return emptyResults.includes(text?.trim() ?? "");
}

/** An error as the user should read it: without the hints on which tool the agent may call next. */
export function cleanToolErrorText(text: string): string {
  const bare = text.replace(/^Error:\s*/, "");
  const message = labelText(parseRecord(bare)?.error || bare).trim();
  const sentences = message
    .split(/(?<=\.)\s+/)
    .filter((part) => !/\w\s*\{\s*action\s*:/.test(part));
  return localizeServiceUnavailable(sentences.join(" ") || message);
}

export function resultPreviewText(
  text: string | null | undefined,
  lineCount = 2,
): string | undefined {
  if (!text || isEmptyResult(text)) return undefined;
  const value = parseJson(text);
  if (typeof value === "string") return resultPreviewText(value, lineCount);
  return searchResultsPreview(value, lineCount) ?? firstPlainLines(text.split("\n"), lineCount);
}

export function searchResultsPreview(value: unknown, count: number): string | undefined {
  const entries = listOf(recordOf(value).results).slice(0, count).filter(isRecord);
  const lines = entries.map(({ title, text, url }) => {
    const detail =
      typeof text === "string"
        ? firstMeaningfulLine(text)?.slice(0, searchDetailChars)
        : textOf(url);
    return [textOf(title), detail].filter(Boolean).join(" — ");
  });
  return lines.filter(Boolean).join("\n") || undefined;
}

/** Passes over tables and rules. */
export function firstMeaningfulLine(text: string): string | undefined {
  const prose = text.split("\n").filter((line) => !/^\s*\||^[-|:\s]*$/.test(line));
  return firstPlainLines(prose, 1);
}

export function markdownToPlainText(markdown: string): string {
  const text = markdown
    .replace(/```(?:\w*\n)?([\s\S]*?)```/g, "$1")
    .replace(/!\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/^#{1,6}\s+/gm, "")
    .replace(/^[-*+]\s+/gm, "")
    .replaceAll("|", " ");
  return withoutMarks(text).replace(/\s+/g, " ").trim();
}

function withoutMarks(text: string): string {
  return text.replace(markedText, (_, code, _mark, marked) => code ?? withoutMarks(marked));
}

function firstPlainLines(lines: readonly string[], count: number): string | undefined {
  const found: string[] = [];
  for (const line of lines) {
    if (found.length >= count) break;
    const plain = markdownToPlainText(line.slice(0, previewLineChars));
    if (plain) found.push(plain);
  }
  return found.join("\n") || undefined;
}
