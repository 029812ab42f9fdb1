const gap = 8;
const margin = 8;

interface Size {
  width: number;
  height: number;
}

/** Right of its row, else left of it, else as far right as the window allows. */
export function placeSideCard(
  row: Pick<DOMRect, "left" | "right" | "top" | "bottom">,
  card: Size,
  window: Size,
): { left: number; top: number } {
  const maxLeft = window.width - margin - card.width;
  const maxTop = window.height - margin - card.height;
  const atRight = row.right + gap;
  const atLeft = row.left - gap - card.width;
  const left = atRight > maxLeft && atLeft >= margin ? atLeft : atRight;
  const top = row.top > maxTop ? row.bottom - card.height : row.top;
  return { left: within(left, maxLeft), top: within(top, maxTop) };
}

function within(value: number, max: number): number {
  return Math.round(Math.max(margin, Math.min(value, max)));
}
