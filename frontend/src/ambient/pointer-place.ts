/** Where a press would go: to the window at all, and to something that takes typing. */
function hitState(target: EventTarget | null) {
  const isOver = (mark: string) =>
    target instanceof Element && target.closest(`[${mark}]`) !== null;
  return { overChrome: isOver("data-ambient-hit"), focusable: isOver("data-ambient-focus") };
}

/** Tells the shell when that changes; never for each move, which would make the window flicker. */
export function followPointer(tell: (overChrome: boolean, focusable: boolean) => void) {
  let told = "";
  const report = (target: EventTarget | null) => {
    const { overChrome, focusable } = hitState(target);
    const key = `${overChrome} ${focusable}`;
    if (key === told) return;
    told = key;
    tell(overChrome, focusable);
  };
  window.addEventListener("mousemove", ({ target }) => report(target));
  window.addEventListener("pointerdown", ({ target }) => report(target), true);
  const leave = ({ target, relatedTarget }: MouseEvent) => {
    if (hitState(target).overChrome && !hitState(relatedTarget).overChrome) report(null);
  };
  window.addEventListener("mouseout", leave, true);
}
