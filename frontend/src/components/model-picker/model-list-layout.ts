import { foldLetters } from "#shared/fold-letters.ts";
import type { ModelRow } from "./model-rows.ts";

export const listMetrics = { maxHeight: 320, title: 34, belowTitle: 4, row: 40, empty: 44 };

/** So many rows are drawn beyond each edge of the list. */
const overscan = 8;

export interface PlacedRow {
  row: ModelRow;
  top: number;
}

export interface PlacedSection {
  kind: "recommended" | "more";
  top: number;
  height: number;
}

export interface ModelListLayout {
  rows: PlacedRow[];
  /** None while the user searches. */
  sections: PlacedSection[];
  height: number;
}

/** Where the rows that match a search lie in the list. All heights are fixed, so nothing is measured. */
export function layOutModelList(rows: readonly ModelRow[], search: string): ModelListLayout {
  const query = foldLetters(search.trim());
  const layout: ModelListLayout = { rows: [], sections: [], height: 0 };
  const add = (added: readonly ModelRow[]) => {
    for (const row of added) {
      layout.rows.push({ row, top: layout.height });
      layout.height += listMetrics.row;
    }
  };

  if (query) {
    add(rows.filter((row) => matches(row, query)));
    return layout;
  }
  for (const kind of ["recommended", "more"] as const) {
    const members = rows.filter(({ recommended }) => recommended === (kind === "recommended"));
    if (members.length === 0) continue;
    const top = layout.height;
    layout.height += listMetrics.title + listMetrics.belowTitle;
    add(members);
    layout.sections.push({ kind, top, height: layout.height - top });
  }
  return layout;
}

/** The rows to draw while the list is scrolled so far. */
export function drawnRows({ rows, height }: ModelListLayout, scrollTop: number): PlacedRow[] {
  // A list that has just become shorter has not told its new position yet.
  const from = Math.max(0, Math.min(scrollTop, height - listMetrics.maxHeight));
  const first = rows.findIndex(({ top }) => top + listMetrics.row > from);
  const last = rows.findLastIndex(({ top }) => top < from + listMetrics.maxHeight);
  return rows.slice(Math.max(0, first - overscan), last + 1 + overscan);
}

function matches({ label, title, modelId, description }: ModelRow, query: string): boolean {
  return [label, title, modelId, description].some((text) =>
    foldLetters(text ?? "").includes(query),
  );
}
