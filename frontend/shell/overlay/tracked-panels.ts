import type { Rect, Size } from "#platform/desktop/contract.ts";
import { tooltipHostRect } from "#shared/runtime/ground/overlay/tooltip-geometry.ts";
import {
  passiveHostRect,
  widgetHasHitInsets,
  widgetHitRect,
} from "#shared/runtime/ground/overlay/widget-geometry.ts";
import type { PanelLayout, PanelPatch, PanelSpec, WidgetPanel } from "#shared/types/overlay.ts";
import { estimateTooltipSize } from "./tooltip-size.ts";

interface TrackedPanel {
  spec: PanelSpec;
  /** Of a tooltip, as its page has last measured it. */
  size: Size | null;
  /** The part of a widget that is drawn, in the widget's own coordinates; null for all of it. */
  filled: Rect | null;
}

/** Where a view lies in its window, and which parts of it take the pointer. */
export interface ViewPlace {
  bounds: Rect;
  /** In the view's coordinates; null for all of it. */
  takesPointer: Rect[] | null;
}

/** The open panels of a window, the oldest first, and the room that they need together. */
export class TrackedPanels {
  private readonly panels = new Map<string, TrackedPanel>();

  get isEmpty(): boolean {
    return this.panels.size === 0;
  }

  /** Whether one fills the window, and so takes every press. */
  get hasInteractive(): boolean {
    return this.specs.some(isInteractive);
  }

  get specs(): PanelSpec[] {
    return Array.from(this.panels.values(), ({ spec }) => spec);
  }

  specOf(id: string): PanelSpec | undefined {
    return this.panels.get(id)?.spec;
  }

  /** On top of all, also when it was open before. */
  add(spec: PanelSpec) {
    this.panels.delete(spec.id);
    this.panels.set(spec.id, { spec, size: null, filled: null });
  }

  clear() {
    this.panels.clear();
  }

  remove(id: string): PanelSpec | undefined {
    const spec = this.specOf(id);
    this.panels.delete(id);
    return spec;
  }

  /** Only fields of a panel change, never its kind. */
  update(patch: PanelPatch) {
    const panel = this.panels.get(patch.id);
    if (panel?.spec.kind === patch.kind) panel.spec = { ...panel.spec, ...patch } as PanelSpec;
  }

  measure(id: string, { x = 0, y = 0, width, height, filled }: PanelLayout) {
    const panel = this.panels.get(id);
    if (!panel) return;
    const size = { width: Math.max(1, Math.ceil(width)), height: Math.max(1, Math.ceil(height)) };
    if (panel.spec.kind === "tooltip") panel.size = size;
    if (panel.spec.kind !== "widget") return;
    const hasOffset = Math.round(x) !== 0 || Math.round(y) !== 0;
    // Its page places it by the same size, and after a reload gets it from here.
    if (!hasOffset) panel.spec = { ...panel.spec, ...size };
    panel.filled = hasOffset ? { x, y, ...size } : (filled ?? null);
  }

  /** Null when there is nothing to show. */
  placeIn(window: Size): ViewPlace | null {
    if (this.hasInteractive) {
      const { width, height } = window;
      return { bounds: { x: 0, y: 0, width, height }, takesPointer: null };
    }
    const placed = Array.from(this.panels.values(), (panel) => ({
      ...panel,
      rect: rectOf(panel, window),
    }));
    const bounds = passiveHostRect(placed.map(asSolidOnceFilled));
    if (!bounds) return null;
    if (placed.every(({ spec }) => spec.kind === "tooltip")) return { bounds, takesPointer: [] };
    // Elsewhere the view is cut away, and what it draws with it. So a tooltip beside another panel takes the
    // pointer too, but never from its trigger.
    const areas = placed.flatMap(({ spec, rect, filled }) =>
      spec.kind === "tooltip" ? cutOut(rect, spec.anchor) : filled ? partOf(rect, filled) : rect,
    );
    return { bounds, takesPointer: areas.map((area) => seenFrom(bounds, area)) };
  }
}

/** Such a panel fills the window, so that a press beside it closes it. */
export function isInteractive(spec: PanelSpec): boolean {
  if (spec.kind === "tooltip" || spec.kind === "widget") return false;
  return spec.kind !== "popover" || roundedBounds(spec.hostBounds) === null;
}

function rectOf({ spec, size }: TrackedPanel, window: Size): Rect {
  if (spec.kind === "tooltip")
    return tooltipHostRect(spec, size ?? estimateTooltipSize(spec), window);
  if (spec.kind === "widget") return widgetHitRect(spec, window);
  return (spec.kind === "popover" && roundedBounds(spec.hostBounds)) || noRoom;
}

const noRoom: Rect = { x: 0, y: 0, width: 0, height: 0 };

function roundedBounds(bounds: Partial<Rect> | undefined): Rect | null {
  const round = (length: unknown) => Math.round(Number(length) || 0);
  const { x, y, width, height } = bounds ?? {};
  const rect = { x: round(x), y: round(y), width: round(width), height: round(height) };
  return rect.width > 0 && rect.height > 0 ? rect : null;
}

/** A widget that tells where it takes the pointer keeps its room beside others. */
function asSolidOnceFilled<Panel extends TrackedPanel>(panel: Panel): Panel {
  const { spec, filled } = panel;
  if (spec.kind !== "widget" || !filled || !widgetHasHitInsets(spec)) return panel;
  const solid: WidgetPanel = { ...spec, hitTestInsets: {} };
  return { ...panel, spec: solid };
}

function partOf(whole: Rect, { x, y, width, height }: Rect): Rect {
  return { x: whole.x + x, y: whole.y + y, width, height };
}

function seenFrom(corner: Rect, { x, y, width, height }: Rect): Rect {
  return { x: x - corner.x, y: y - corner.y, width, height };
}

/** The up to four rectangles around a hole. */
function cutOut(rect: Rect, hole: Rect): Rect[] {
  const right = rect.x + rect.width;
  const bottom = rect.y + rect.height;
  const left = clamp(hole.x, rect.x, right);
  const top = clamp(hole.y, rect.y, bottom);
  const holeRight = clamp(hole.x + hole.width, rect.x, right);
  const holeBottom = clamp(hole.y + hole.height, rect.y, bottom);
  return [
    { x: rect.x, y: rect.y, width: rect.width, height: top - rect.y },
    { x: rect.x, y: holeBottom, width: rect.width, height: bottom - holeBottom },
    { x: rect.x, y: top, width: left - rect.x, height: holeBottom - top },
    { x: holeRight, y: top, width: right - holeRight, height: holeBottom - top },
  ].filter(({ width, height }) => width > 0 && height > 0);
}

function clamp(value: number, min: number, max: number): number {
  return Math.max(min, Math.min(max, value));
}
