/** The list with one item at another place; the same list when there is nothing to move. */
export function moved<Item>(list: readonly Item[], from: number, to: number): readonly Item[] {
  if (from === to || !(from in list && to in list)) return list;
  return list.toSpliced(from, 1).toSpliced(to, 0, list[from] as Item);
}
