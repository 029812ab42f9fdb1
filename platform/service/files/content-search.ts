import { isUtf8 } from "node:buffer";
import type { ContentMatch } from "#shared/types/content-search.ts";
import type { Bytes } from "./space-files.ts";

const MAX_SNIPPET_LENGTH = 500;

interface SearchedFile {
  containerId: string;
  path: string;
  content: Bytes;
}

/** The lines of the text files that hold the query, letter case ignored. */
export function searchContents(files: Iterable<SearchedFile>, query: string, limit: number) {
  const wanted = query.toLowerCase();
  const matches: ContentMatch[] = [];
  for (const { containerId, path, content } of files) {
    if (content.includes(0) || !isUtf8(content)) continue;
    const lines = new TextDecoder().decode(content).split(/\r?\n/);
    for (const [index, text] of lines.entries()) {
      const at = text.toLowerCase().indexOf(wanted);
      if (at < 0) continue;
      const snippet = snippetAround(text, at, wanted.length);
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
