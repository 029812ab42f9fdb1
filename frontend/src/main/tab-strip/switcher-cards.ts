import { spacing } from "../../components/tokens/sizes.ts";

const cardWidth = 200;
/** Narrower, a picture tells nothing any more. */
const smallestCardWidth = 120;
const gap = spacing.lg;
const padding = 2 * spacing.xl;
/** What the panel keeps free in the window, with its own border. */
const margin = 2 * 48 + 2;

/** Of the panel, when none of its cards has to shrink. */
export function widthOfCards(count: number): number {
  return Math.max(1, count) * (cardWidth + gap) - gap + padding;
}

/** As many as have room in the window, with that one in their middle. */
export function cardsAround(ids: string[], middleId: string | null, windowWidth: number): string[] {
  const room = windowWidth - margin - padding;
  const count = Math.max(1, Math.floor((room + gap) / (smallestCardWidth + gap)));
  const before = ids.indexOf(middleId ?? "") - Math.floor(count / 2);
  const first = Math.max(0, Math.min(before, ids.length - count));
  return ids.slice(first, first + count);
}
