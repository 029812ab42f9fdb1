interface Deleted {
  deletedAt?: number | null;
}

/**
 * Several deleted items may have had the same path, one after another. Each keeps what was deleted with it,
 * or out of it before; this answers which of them keeps `item`.
 */
export function keeperOf<Item extends Deleted>(
  item: Deleted,
  namesakes: readonly Item[],
): Item | undefined {
  const time = Number(item.deletedAt);
  const later = namesakes.filter(({ deletedAt }) => Number(deletedAt) >= time);
  return later.sort((a, b) => Number(a.deletedAt) - Number(b.deletedAt))[0];
}
