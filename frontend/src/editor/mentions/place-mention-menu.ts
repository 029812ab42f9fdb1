/**
 * Works out where a menu stands beside a caret, from plain viewport pixels and without touching
 * the DOM.
 */
export const mentionMenuSize = { width: 420, maxHeight: 420 };

const gap = 4;
const margin = 8;

/** Below the caret; above it when the menu does not fit below and there is more room. */
export function placeMentionMenu(
  caret: { top: number; bottom: number; left: number },
  viewport: { width: number; height: number },
  measuredHeight: number,
): { top: number; left: number; maxHeight: number } {
  const roomBelow = viewport.height - caret.bottom - margin - gap;
  const roomAbove = caret.top - margin - gap;
  const wanted = Math.min(measuredHeight, mentionMenuSize.maxHeight);
  const opensAbove = wanted > 0 && roomBelow < wanted && roomAbove > roomBelow;
  const room = Math.max(0, opensAbove ? roomAbove : roomBelow);
  const maxHeight = Math.min(mentionMenuSize.maxHeight, room);
  // A menu without a measured height is taken to fill its room.
  const height = wanted > 0 ? Math.min(wanted, maxHeight) : maxHeight;
  const top = opensAbove ? caret.top - height - gap : caret.bottom + gap;
  // The margin at the top and left wins when space runs out: in a viewport 400px wide, left is 8
  // and not -28.
  return {
    top: Math.max(margin, Math.min(top, viewport.height - height - margin)),
    left: Math.max(margin, Math.min(caret.left, viewport.width - mentionMenuSize.width - margin)),
    maxHeight,
  };
}
