/**
 * Every rounded corner of the program goes through this. Where the browser can draw it, the corner
 * is a superellipse; elsewhere a plain arc of half the radius comes closest to its look.
 */
export function smoothCorners(radius: string): string {
  const halved = radius
    // Not within a variable's default.
    .split(/ (?![^(]*\))/)
    .map((value) => (value === "0" || value === "0px" ? value : `calc(${value} * 0.5)`))
    .join(" ");
  return `
    border-radius: ${halved};
    @supports (corner-shape: superellipse(2.4)) {
      border-radius: ${radius};
      corner-shape: superellipse(2.4);
    }
  `;
}

/** The radius of a square tile or icon. */
export function tileRadius(size: number): number {
  return Math.round(size * 0.5);
}

/** The radius of a square around a centred tile, so that both corners have one centre. */
export function concentricRadius(outer: number, inner: number): number {
  return tileRadius(inner) + (outer - inner) / 2;
}
