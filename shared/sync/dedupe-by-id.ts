/** One record for each id: the last one, in the place of the first. */
export function dedupeById<Item extends { id: string }>(items: readonly Item[]): Item[] {
  return [...new Map(items.map((item) => [item.id, item])).values()];
}
