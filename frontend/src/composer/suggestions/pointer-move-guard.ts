/**
 * Makes the mouse-move listeners of a list's rows. A browser also reports a move when rows change under
 * a resting pointer, which must not take the selection from the keys.
 */
export function pointerMoveGuard(onHover: (index: number) => void) {
  let last: { x: number; y: number } | null = null;
  return (index: number) =>
    ({ clientX: x, clientY: y }: { clientX: number; clientY: number }) => {
      const hasMoved = last !== null && (last.x !== x || last.y !== y);
      last = { x, y };
      if (hasMoved) onHover(index);
    };
}
