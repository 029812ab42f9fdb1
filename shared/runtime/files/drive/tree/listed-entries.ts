import { i18n } from "../../../../locale/i18n.ts";
import { compareTexts } from "../../../../locale/lists.ts";

export interface ListedEntry {
  name: string;
  isDir: boolean;
  size: number | null;
}

/** Up to so many are put into their places one by one; more are sorted with all others. */
const maxInserted = 100;

/**
 * Directories first, as in the pages of a listing, and names with a dot before the others. No further page
 * changes the order of those that are shown.
 */
function compareEntries(a: ListedEntry, b: ListedEntry): number {
  return rankOf(a) - rankOf(b) || compareTexts(a.name, b.name);
}

/**
 * The entries of a directory in their order. A change of one among thousands reads and places that one alone,
 * and all others stay the same objects.
 */
export class ListedEntries {
  private language = i18n.locale;
  private text = "";
  private sorted: readonly ListedEntry[] = [];

  /** The text has an entry a line, as `selectListings` writes it. */
  read(text: string): readonly ListedEntry[] {
    if (this.language !== i18n.locale) {
      this.language = i18n.locale;
      this.sorted = this.sorted.toSorted(compareEntries);
    }
    const [gone, added] = differentLines(this.text, text);
    if (gone.length > 0) {
      const names = new Set(gone.map((line) => entryOf(line).name));
      this.sorted = this.sorted.filter(({ name }) => !names.has(name));
    }
    if (added.length > 0) this.sorted = this.withAdded(added.map(entryOf));
    this.text = text;
    return this.sorted;
  }

  private withAdded(added: readonly ListedEntry[]): readonly ListedEntry[] {
    const all = [...this.sorted];
    if (added.length > maxInserted) return [...all, ...added].sort(compareEntries);
    for (const entry of added) all.splice(placeOf(entry, all), 0, entry);
    return all;
  }
}

export function entriesIn(text: string): ListedEntry[] {
  return linesOf(text).map(entryOf);
}

function rankOf({ isDir, name }: ListedEntry): number {
  return (isDir ? 0 : 2) + (name.startsWith(".") ? 0 : 1);
}

function placeOf(entry: ListedEntry, sorted: readonly ListedEntry[]): number {
  let [from, to] = [0, sorted.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if (compareEntries(sorted[middle] as ListedEntry, entry) <= 0) from = middle + 1;
    else to = middle;
  }
  return from;
}

/** The lines of each text that the other lacks. */
function differentLines(before: string, now: string): [gone: string[], added: string[]] {
  const shorter = Math.min(before.length, now.length);
  let start = 0;
  while (start < shorter && before.charCodeAt(start) === now.charCodeAt(start)) start++;
  if (start === before.length && start === now.length) return [[], []];
  // The line that differs begins further up.
  start = now.lastIndexOf("\n", start - 1) + 1;
  const [gone, added] = [linesOf(before.slice(start)), linesOf(now.slice(start))];
  const [known, present] = [new Set(gone), new Set(added)];
  return [gone.filter((line) => !present.has(line)), added.filter((line) => !known.has(line))];
}

function linesOf(text: string): string[] {
  return text ? text.split("\n") : [];
}

function entryOf(line: string): ListedEntry {
  const [name, isDir, size] = JSON.parse(line);
  return { name, isDir: isDir === 1, size };
}
