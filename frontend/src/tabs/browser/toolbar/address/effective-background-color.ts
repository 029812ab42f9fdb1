type Colour = [red: number, green: number, blue: number];

/** The colour that an element has on the screen, mixed of its own ground and those below it. */
export function effectiveBackgroundColor(element: Element): string | undefined {
  const grounds: { colour: Colour; alpha: number }[] = [];
  for (let each: Element | null = element; each; each = each.parentElement) {
    const parts = /^rgba?\((.+)\)$/.exec(getComputedStyle(each).backgroundColor)?.[1];
    const [red = 0, green = 0, blue = 0, alpha = 1] = parts?.split(",").map(Number) ?? [0, 0, 0, 0];
    if (alpha > 0) grounds.push({ colour: [red, green, blue], alpha });
    if (alpha >= 1) break;
  }
  if (grounds.length === 0) return undefined;
  const mixed = grounds.reduceRight<Colour>(
    (below, { colour, alpha }) =>
      colour.map((part, index) => part * alpha + (below[index] ?? 0) * (1 - alpha)) as Colour,
    [0, 0, 0],
  );
  return `rgb(${mixed.map(Math.round).join(", ")})`;
}
