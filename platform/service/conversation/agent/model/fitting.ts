export function sizeOf(value: unknown): number {
  return JSON.stringify(value).length;
}

/** The first one, and those behind it that have room too: a small model gets the tools that most work is done with. */
export function fitting<Item>(items: readonly Item[], room: number): Item[] {
  let size = 0;
  const end = items.findIndex((item, place) => {
    size += sizeOf(item);
    return place > 0 && size > room;
  });
  return end < 0 ? [...items] : items.slice(0, end);
}
