import { isUtf8 } from "node:buffer";
import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { searchPattern } from "#shared/sync/find-occurrences.ts";
import type { ContentMatch } from "#shared/types/content-search.ts";
import type { Bytes } from "./file-place.ts";

const MAX_SNIPPET_LENGTH = 500;

const MAX_SEARCHED_BYTES = 1_000_000;

/** They hold what programs have made, and far more of it than there is of the user's own. */
const unsearchedFolders = new Set([".git", "node_modules"]);

interface SearchedFile {
  containerId: string;
  path: string;
  content: Bytes;
}

/** The files below a folder that a search looks into, by name; each is read when its turn comes. */
export async function* readSearched(
  folder: string,
  parentPath = "",
): AsyncGenerator<{ path: string; content: Bytes }> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
    const place = join(folder, entry.name);
    const path = parentPath + entry.name;
    if (entry.isDirectory() && !unsearchedFolders.has(entry.name)) {
      yield* readSearched(place, `${path}/`);
    }
    const size = entry.isFile() ? (await stat(place).catch(() => null))?.size : undefined;
    if (size === undefined || size > MAX_SEARCHED_BYTES) continue;
    const content = await readFile(place).catch(() => null);
    if (content) yield { path, content };
  }
}

/** The lines of the text files that hold the query, whatever its letters' case and accents. */
export async function searchContents(
  files: Iterable<SearchedFile> | AsyncIterable<SearchedFile>,
  query: string,
  limit: number,
): Promise<ContentMatch[]> {
  const wanted = searchPattern(query);
  const matches: ContentMatch[] = [];
  for await (const { containerId, path, content } of files) {
    if (content.includes(0) || !isUtf8(content)) continue;
    const lines = new TextDecoder().decode(content).split(/\r?\n/);
    for (const [index, text] of lines.entries()) {
      const at = text.search(wanted);
      if (at < 0) continue;
      const snippet = snippetAround(text, at, query.length);
      if (matches.push({ containerId, path, line: index + 1, snippet }) === limit) return matches;
    }
  }
  return matches;
}

function snippetAround(text: string, at: number, length: number): string {
  const before = Math.floor(Math.max(0, MAX_SNIPPET_LENGTH - length) / 2);
  const start = Math.max(0, Math.min(at - before, text.length - MAX_SNIPPET_LENGTH));
  return text.slice(start, start + MAX_SNIPPET_LENGTH);
}
