import catalog from "./catalog.json" with { type: "json" };

/** White strokes on the colour of the app; null for an entry without a picture. */
export function appIcon(id: string): string | null {
  const entry = catalog.find((entry) => entry.id === id);
  if (!entry?.icon) return null;
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24">
<rect width="24" height="24" fill="${entry.accent_color}"/>
<g fill="none" stroke="#fff" stroke-width="1.4" stroke-linecap="round" stroke-linejoin="round" transform="translate(2.4 2.4) scale(.8)">${entry.icon}</g>
</svg>`;
}
