import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { decodeText } from "../sync/decode-text.ts";
import { searchPattern } from "../sync/find-occurrences.ts";
import type { FoundLine } from "../types/content-search.ts";
import { keptFolder } from "./disk-paths.ts";

const maxSnippetLength = 500;

const maxSearchedBytes = 1_000_000;

/** One by one they would take several times as long. */
const filesAtOnce = 32;

/** They hold what was deleted, or what programs have made, and far more of it than there is of the user's own. */
const unsearchedFolders = new Set([".git", "node_modules", keptFolder]);

interface FolderSearch {
  query: string;
  /** So many lines are enough. */
  limit: number;
  /** Ends the search, which answers what it has found by then. */
  signal: AbortSignal;
}

/**
 * The lines of the text files below a folder that hold the query, whatever its letters' case and accents. Links are not
 * followed: they may lead anywhere.
 */
export async function searchFolder(
  folder: string,
  { query, limit, signal }: FolderSearch,
): Promise<FoundLine[]> {
  const wanted = searchPattern(query);
  const found: FoundLine[] = [];
  for await (const { path, text } of readTexts(folder)) {
    if (signal.aborted) break;
    if (text.search(wanted) < 0) continue;
    for (const [index, line] of text.split(/\r?\n/).entries()) {
      const at = line.search(wanted);
      if (at < 0) continue;
      const snippet = snippetAround(line, at, query.length);
      if (found.push({ path, line: index + 1, snippet }) === limit) return found;
    }
  }
  return found;
}

async function* readTexts(folder: string): AsyncGenerator<{ path: string; text: string }> {
  const paths: string[] = [];
  const readAll = async () => {
    const texts = await Promise.all(paths.map((path) => readText(join(folder, path))));
    return paths.splice(0).flatMap((path, index) => {
      const text = texts[index];
      return text ? { path, text } : [];
    });
  };
  for await (const path of listFiles(folder)) {
    if (paths.push(path) === filesAtOnce) yield* await readAll();
  }
  yield* await readAll();
}

/** By name. */
async function* listFiles(folder: string, parentPath = ""): AsyncGenerator<string> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
    const path = parentPath + entry.name;
    if (entry.isFile()) yield path;
    if (entry.isDirectory() && !unsearchedFolders.has(entry.name)) {
      yield* listFiles(join(folder, entry.name), `${path}/`);
    }
  }
}

/** Null for what is no text, or too large. */
async function readText(file: string): Promise<string | null> {
  // It may go at any time, or be closed to the user.
  const size = (await stat(file).catch(() => null))?.size ?? 0;
  if (size === 0 || size > maxSearchedBytes) return null;
  const content = await readFile(file).catch(() => null);
  const decoded = content && decodeText(content);
  return decoded?.kind === "text" ? decoded.text : null;
}

function snippetAround(text: string, at: number, length: number): string {
  const before = Math.floor(Math.max(0, maxSnippetLength - length) / 2);
  const start = Math.max(0, Math.min(at - before, text.length - maxSnippetLength));
  return text.slice(start, start + maxSnippetLength);
}
