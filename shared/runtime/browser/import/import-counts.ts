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

export function importedIn(counts: readonly BrowserImportCount[]): number {
  return counts.reduce((sum, { imported }) => sum + imported, 0);
}
