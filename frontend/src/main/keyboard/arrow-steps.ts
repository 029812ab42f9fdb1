/** Where a control stands. One may stand in another, as the button of a card does. */
export type Place = Pick<DOMRect, "top" | "bottom" | "left">;

/** Finds the control to which an arrow key leads: the next one of a row, or the one below or above it in the next row. */
export function placeTowards<Found extends Place>(
  key: string,
  from: Place,
  places: readonly Found[],
): Found | undefined {
  const distance = ({ left }: Place) => Math.abs(left - from.left);
  const nearestOf = (row: readonly Found[]) => nearest(row, distance);
  const inRow = places.filter((place) => overlap(place, from));
  switch (key) {
    case "ArrowRight":
      return nearestOf(inRow.filter(({ left }) => left > from.left));
    case "ArrowLeft":
      return nearestOf(inRow.filter(({ left }) => left < from.left));
    case "ArrowDown": {
      const below = places.filter(({ top }) => top >= from.bottom);
      const next = nearest(below, ({ top }) => top);
      return next && nearestOf(below.filter((place) => overlap(place, next)));
    }
    case "ArrowUp": {
      const above = places.filter(({ bottom }) => bottom <= from.top);
      const next = nearest(above, ({ bottom }) => -bottom);
      return next && nearestOf(above.filter((place) => overlap(place, next)));
    }
    default:
      return undefined;
  }
}

function overlap(a: Place, b: Place): boolean {
  return a.top < b.bottom && b.top < a.bottom;
}

function nearest<Found>(
  places: readonly Found[],
  distance: (place: Found) => number,
): Found | undefined {
  return places.reduce<Found | undefined>((best, place) => {
    return best && distance(best) <= distance(place) ? best : place;
  }, undefined);
}
