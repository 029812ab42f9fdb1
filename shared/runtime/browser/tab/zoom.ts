export const ZOOM_STEP = 0.5;
const maxZoomLevel = 5;

export function clampZoomLevel(level: number): number {
  return Number.isFinite(level) ? Math.min(Math.max(level, -maxZoomLevel), maxZoomLevel) : 0;
}

export function zoomPercent(level: number): number {
  return Math.round(1.2 ** level * 100);
}

/** For a size of one, as it is without a zoom, or a multiple of that. */
export function zoomLevelFor(factor: number): number {
  return clampZoomLevel(Math.log(factor) / Math.log(1.2));
}
