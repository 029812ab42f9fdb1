// The sidebar, tree rows and every list drawn in their manner use these together.

/** Between the list's edge and a row's highlight. */
export const sidebarPillGutter = 6;
/** From the highlight's edge to the row's text. */
export const sidebarRowInset = 6;
export const sidebarIconSize = 18;
export const sidebarRowGap = 7;
/** One level of a tree: a child's icon stands under its parent's label. */
export const sidebarIndentStep = sidebarIconSize + sidebarRowGap;
export const sidebarActionSize = 22;
/** Lets the glyph of a row's last action line up with the icon column. */
export const sidebarActionOverhang = (sidebarActionSize - sidebarIconSize) / 2;
export const sidebarAppIconSize = 17;
export const sidebarListBottomPadding = 10;
export const sidebarSectionTitleColor = "var(--text-muted)";

const defaultRowHeight = 28;

/** The height of a row in pixels, as the element's style sets it. */
export function sidebarRowHeight(element?: Element | null): number {
  if (!element) return defaultRowHeight;
  const value = getComputedStyle(element).getPropertyValue("--sidebar-row-height");
  const height = Number.parseInt(value, 10);
  return height > 0 ? height : defaultRowHeight;
}
