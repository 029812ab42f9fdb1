import type { PageDocument } from "../../desktop/contract.ts";

const numbers = new Map<string, number>();

/** Extensions know frames by numbers, of which that of a page itself is 0. */
export function frameNumberOf({ frameId, parentFrameId }: PageDocument): number {
  if (parentFrameId === null) return 0;
  const number = numbers.get(frameId) ?? numbers.size + 1;
  numbers.set(frameId, number);
  return number;
}
