import { createReadStream } from "node:fs";
import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { decodeText } from "../sync/decode-text.ts";
import { searchPattern } from "../sync/find-occurrences.ts";
import type { FoundLine } from "../types/content-search.ts";
import { isTextFilePath } from "../types/file-types.ts";
import { type TurnOf, turnsIn } from "./own-files.ts";

const maxSnippetLength = 500;

const maxSearchedBytes = 1_000_000;

/** So much of a larger file tells whether it is text. */
const sampleLength = 4096;

/** One by one they would take several times as long. */
const filesAtOnce = 32;

interface TextSearch {
  query: string;
  /** Ends the search, which answers what it has found by then. */
  signal: AbortSignal;
}

/**
 * Finds the lines of the text files below a folder that hold the query, by the rule of `foldLetters`. Links are not
 * followed: they may lead anywhere.
 */
export class FolderSearch {
  private readonly wanted: RegExp;
  private turnOf: TurnOf | undefined;
  /** What comes last: the files, and the folders, which end with a slash. */
  private readonly others: string[] = [];
  private hasPassedOverText = false;
  /** False once there were enough lines before the last file, or one of the user's own texts was too large. */
  isWhole = true;

  constructor(
    private readonly folder: string,
    private readonly search: TextSearch,
  ) {
    this.wanted = searchPattern(search.query);
  }

  /** The user's own files come first, and then all others. So many lines are enough. */
  async find(limit: number): Promise<FoundLine[]> {
    const own = await this.findOwn(limit);
    return [...own, ...(await this.findInOthers(limit - own.length))];
  }

  async findOwn(limit: number): Promise<FoundLine[]> {
    this.turnOf = await turnsIn(this.folder);
    const found = await this.linesOf(this.listFiles("", this.others), limit);
    this.isWhole &&= !this.hasPassedOverText;
    return found;
  }

  /** In what `findOwn` has left. */
  async findInOthers(limit: number): Promise<FoundLine[]> {
    return this.others.length > 0 ? this.linesOf(this.listOthers(), limit) : [];
  }

  private async linesOf(paths: AsyncIterable<string>, limit: number): Promise<FoundLine[]> {
    const found: FoundLine[] = [];
    this.isWhole &&= limit > 0;
    if (limit === 0) return found;
    for await (const { path, text } of this.readTexts(paths)) {
      if (this.search.signal.aborted) break;
      if (text.search(this.wanted) < 0) continue;
      for (const [index, line] of text.split(/\r?\n/).entries()) {
        const at = line.search(this.wanted);
        if (at < 0) continue;
        const snippet = snippetAround(line, at, this.search.query.length);
        if (found.push({ path, line: index + 1, snippet }) < limit) continue;
        this.isWhole = false;
        return found;
      }
    }
    return found;
  }

  private async *readTexts(
    listed: AsyncIterable<string>,
  ): AsyncGenerator<{ path: string; text: string }> {
    const paths: string[] = [];
    const readAll = async () => {
      const texts = await Promise.all(paths.map((path) => this.readText(join(this.folder, path))));
      return paths.splice(0).flatMap((path, index) => {
        const text = texts[index];
        return text ? { path, text } : [];
      });
    };
    for await (const path of listed) {
      if (paths.push(path) === filesAtOnce) yield* await readAll();
    }
    yield* await readAll();
  }

  /** Null for what is no text, or too large. */
  private async readText(file: string): Promise<string | null> {
    // It may go at any time, or be closed to the user.
    const size = (await stat(file).catch(() => null))?.size ?? 0;
    if (size === 0) return null;
    const isLarge = size > maxSearchedBytes;
    const reading = isLarge
      ? buffer(createReadStream(file, { end: sampleLength - 1 }))
      : readFile(file);
    const content = await reading.catch(() => null);
    const decoded = content && decodeText(content);
    if (decoded?.kind !== "text") return null;
    this.hasPassedOverText ||= isLarge;
    return isLarge ? null : decoded.text;
  }

  /** By name. What comes last goes to `others`, if there are any. */
  private async *listFiles(parentPath: string, others?: string[]): AsyncGenerator<string> {
    if (this.search.signal.aborted) return;
    const folder = join(this.folder, parentPath);
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
      const isFolder = entry.isDirectory();
      if (!isFolder && !(entry.isFile() && isTextFilePath(entry.name))) continue;
      const path = parentPath + entry.name + (isFolder ? "/" : "");
      const turn = this.turnOf?.(parentPath + entry.name, isFolder);
      if (turn === "never") continue;
      if (turn === "last" && others) others.push(path);
      else if (isFolder) yield* this.listFiles(path, others);
      else yield path;
    }
  }

  private async *listOthers(): AsyncGenerator<string> {
    for (const path of this.others) {
      if (path.endsWith("/")) yield* this.listFiles(path);
      else yield path;
    }
  }
}

function snippetAround(text: string, at: number, length: number): string {
  const before = Math.floor(Math.max(0, maxSnippetLength - length) / 2);
  const start = Math.max(0, Math.min(at - before, text.length - maxSnippetLength));
  return text.slice(start, start + maxSnippetLength);
}
