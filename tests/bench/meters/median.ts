/**
 * Sorts a copy; an even count gives the upper middle value, an empty list undefined.
 */
export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] as number;
}
