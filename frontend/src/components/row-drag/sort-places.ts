/** Where an item lies in its row, whatever that is scrolled to. */
export interface Place {
  id: string;
  left: number;
  width: number;
}

/** The place whose middle is nearest. */
export function closestPlace(places: readonly Place[], x: number): Place | undefined {
  const distance = ({ left, width }: Place) => Math.abs(left + width / 2 - x);
  let closest = places[0];
  for (const place of places) if (closest && distance(place) < distance(closest)) closest = place;
  return closest;
}

/**
 * How far each item moves when the lifted ones are dropped on the target: as one block, behind it when
 * they come from before it. Those that stay are left out.
 */
export function shiftsForDrop(
  places: readonly Place[],
  liftedIds: ReadonlySet<string>,
  targetId: string | undefined,
): Map<string, number> {
  const shifts = new Map<string, number>();
  const block = places.filter(({ id }) => liftedIds.has(id));
  const others = places.filter(({ id }) => !liftedIds.has(id));
  const target = others.find(({ id }) => id === targetId);
  const [first, second] = places;
  if (!target || !block[0] || !first || !second) return shifts;

  const index = others.indexOf(target) + (block[0].left < target.left ? 1 : 0);
  const gap = second.left - first.left - first.width;
  let { left } = first;
  for (const place of others.toSpliced(index, 0, ...block)) {
    if (Math.abs(left - place.left) > 0.5) shifts.set(place.id, left - place.left);
    left += place.width + gap;
  }
  return shifts;
}
