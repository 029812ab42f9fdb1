/**
 * Marks the slots that have a line before them: those that rest behind one that rests. By rules with "+" or ":has()" the
 * browser would restyle all slots whenever one goes.
 */
export function markLines(area: Element) {
  let restedBefore = false;
  for (const slot of area.children) {
    const rests = !slot.matches(':hover, [data-marked="true"], [data-state="exiting"]');
    slot.toggleAttribute("data-line", rests && restedBefore);
    restedBefore = rests;
  }
}
