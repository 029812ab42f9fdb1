import type { PanelRect, PanelSpec, WidgetPanel } from "../../../types/overlay.ts";

// The host covers exactly what the page draws: both compute it here.

type WidgetBox = Pick<WidgetPanel, "x" | "y" | "rise" | "width" | "height" | "hitTestInsets">;

interface WindowSize {
  width: number;
  height: number;
}

interface PassivePanel {
  spec: PanelSpec;
  rect: PanelRect;
}

export interface Frame {
  left: number;
  top: number;
  width: number;
  height: number;
}

function clamp(value: number, min: number, max: number): number {
  return Math.max(min, Math.min(max, value));
}

export function widgetHasHitInsets({ hitTestInsets }: WidgetBox): boolean {
  return Object.values(hitTestInsets ?? {}).some((inset) => inset > 0);
}

/** The part of the widget's box that takes input, in window coordinates. */
export function widgetHitRect(spec: WidgetBox, window: WindowSize): PanelRect {
  const inset = (side: "left" | "top" | "right" | "bottom") =>
    Math.max(0, Math.round(spec.hitTestInsets?.[side] ?? 0));
  const boxWidth = clamp(spec.width, 1, window.width);
  const boxHeight = clamp(spec.height, 1, window.height);
  const width = Math.max(1, boxWidth - inset("left") - inset("right"));
  const height = Math.max(1, boxHeight - inset("top") - inset("bottom"));

  if (spec.x === undefined && spec.y === undefined) {
    return {
      x: Math.max(0, window.width - boxWidth + inset("left")),
      y: Math.max(0, window.height - boxHeight - (spec.rise ?? 0) + inset("top")),
      width,
      height,
    };
  }
  return {
    x: clamp(Math.round(spec.x ?? 0) + inset("left"), 0, window.width - width),
    y: clamp(Math.round(spec.y ?? 0) + inset("top"), 0, window.height - height),
    width,
    height,
  };
}

/** The widget's hit rectangle, seen from the host's corner. */
export function widgetFrameInHost(spec: WidgetBox, host: PanelRect, window: WindowSize): Frame {
  const { x, y, width, height } = widgetHitRect(spec, window);
  return { left: x - host.x, top: y - host.y, width, height };
}

/** The bounding box; none for no rectangles. */
export function unionRects(rects: PanelRect[]): PanelRect | null {
  if (rects.length === 0) return null;
  const x = Math.min(...rects.map((rect) => rect.x));
  const y = Math.min(...rects.map((rect) => rect.y));
  const right = Math.max(...rects.map((rect) => rect.x + rect.width));
  const bottom = Math.max(...rects.map((rect) => rect.y + rect.height));
  return { x, y, width: right - x, height: bottom - y };
}

/**
 * What the host covers for panels that leave the rest of the window usable. The host is one
 * rectangle: beside a solid widget, a tall widget with insets would stretch it over the tab bar.
 */
export function passiveHostRect(panels: PassivePanel[]): PanelRect | null {
  const isWidget = ({ spec }: PassivePanel, hasInsets: boolean) =>
    spec.kind === "widget" && widgetHasHitInsets(spec) === hasInsets;
  const hasSolidWidget = panels.some((panel) => isWidget(panel, false));
  const covered = hasSolidWidget ? panels.filter((panel) => !isWidget(panel, true)) : panels;
  return unionRects(covered.map(({ rect }) => rect));
}
