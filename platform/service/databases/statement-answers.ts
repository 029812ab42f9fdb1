import type { Client, QueryArrayConfig, QueryArrayResult } from "pg";

/** So many rows of all that a text asks for are kept. Those of a large table would need more memory than there is. */
export const maxRows = 1_000;

/** The same for rows that hold whole documents. */
const maxChars = 1_000_000;

/**
 * Has a client carry out a text, and answers what each of its statements says: the names of its columns, the first rows
 * as lists of their values, and in `rowCount` how many it had or has changed.
 */
export async function answersOf(client: Client, text: string, queryMode?: "extended") {
  const { default: pg } = await import("pg");
  const query = new pg.Query({ text, queryMode, rowMode: "array" } as QueryArrayConfig);
  let kept = 0;
  let chars = 0;
  query.on("row", (row: (string | null)[], result) => {
    if (!result) return;
    // Most statements name it themselves at their end, but not all.
    result.rowCount = (result.rowCount ?? 0) + 1;
    if (kept >= maxRows || chars >= maxChars) return;
    result.addRow(row);
    kept++;
    for (const value of row) chars += value?.length ?? 0;
  });
  return new Promise<QueryArrayResult<(string | null)[]>[]>((resolve, reject) => {
    query.on("error", reject);
    // One alone comes without a list.
    query.on("end", (results) => resolve([results].flat() as never));
    client.query(query);
  });
}
