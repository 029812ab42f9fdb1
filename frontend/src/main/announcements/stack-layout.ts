export const minCardHeight = 74;

const unmeasuredHeight = 90;
const peekPx = 12.5;
const peekingCards = 2;
const fanGapPx = 10;

export interface CardPlace {
  /** How far its foot stands above the stack's. */
  lift: number;
  scale: number;
  isHidden: boolean;
}

/** Where cards stand, the front one first: peeking out behind it, or fanned out above each other. */
export function layOutStack(measured: readonly (number | undefined)[], isFanned: boolean) {
  const heights = measured.map((height) => height ?? unmeasuredHeight);
  const [front = 0] = heights;
  let fannedHeight = -fanGapPx;
  const places = heights.map((height, index): CardPlace => {
    const lift = fannedHeight + fanGapPx;
    fannedHeight = lift + height;
    if (isFanned) return { lift, scale: 1, isHidden: false };
    const isHidden = index > peekingCards;
    return { lift: front + index * peekPx - height, scale: 1 - 0.03 * index, isHidden };
  });
  const peeks = Math.min(Math.max(heights.length - 1, 0), peekingCards);
  const height = isFanned ? Math.max(fannedHeight, minCardHeight) : front + peeks * peekPx;
  return { height, places };
}
