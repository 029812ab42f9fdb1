export const ZOOM_STEP = 0.5;
const maxZoomLevel = 5;

export function clampZoomLevel(level: number): number {
  return Number.isFinite(level) ? Math.min(Math.max(level, -maxZoomLevel), maxZoomLevel) : 0;
}

export function zoomPercent(level: number): number {
  return Math.round(1.2 ** level * 100);
}
