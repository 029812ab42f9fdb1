import type {
  BrowserImportCount,
  BrowserImportCounts,
  BrowserImportDataType,
} from "../../../types/browser-import.ts";

/** Of one type, which has none unless it was asked for. */
export function countsOf(
  type: BrowserImportDataType,
  counts: BrowserImportCounts,
): BrowserImportCount[] {
  const own = type === "history" ? [counts.historyUrls, counts.historyVisits] : [counts[type]];
  return own.filter((count) => count !== undefined);
}

/** Whether nothing has come of a type. An error may also tell that a part of it is missing. */
export function hasFailed(counts: readonly BrowserImportCount[]): boolean {
  return counts.some(({ error, imported, skipped }) => error && imported + skipped === 0);
}

export function failureIn(counts: readonly BrowserImportCount[]): string | undefined {
  return counts.find(({ error }) => error)?.error;
}

export function importedIn(counts: readonly BrowserImportCount[]): number {
  return counts.reduce((sum, { imported }) => sum + imported, 0);
}
