import type {
  OverlayHostBounds,
  PanelRect,
  PanelSide,
  TooltipPanel,
} from "../../../types/overlay.ts";

interface Size {
  width: number;
  height: number;
}

/** Room for the tooltip's shadow, by which the host is larger than the tooltip. */
function tooltipInsets(side: PanelSide) {
  const facing: Record<PanelSide, PanelSide> = {
    top: "bottom",
    bottom: "top",
    left: "right",
    right: "left",
  };
  return { left: 32, right: 32, top: 32, bottom: 32, [side]: 40, [facing[side]]: 16 };
}

/** What the host covers for a tooltip of this size: the tooltip with its shadow, within the window. */
export function tooltipHostRect(spec: TooltipPanel, size: Size, window: Size): PanelRect {
  const { anchor, side = "top", align = "center", sideOffset = 6 } = spec;
  const insets = tooltipInsets(side);
  const width = Math.max(1, Math.ceil(size.width));
  const height = Math.max(1, Math.ceil(size.height));
  const alignWithin = (room: number) => (align === "start" ? 0 : align === "end" ? room : room / 2);

  const x =
    side === "left"
      ? anchor.x - width - sideOffset
      : side === "right"
        ? anchor.x + anchor.width + sideOffset
        : anchor.x + alignWithin(anchor.width - width);
  const y =
    side === "top"
      ? anchor.y - height - sideOffset
      : side === "bottom"
        ? anchor.y + anchor.height + sideOffset
        : anchor.y + alignWithin(anchor.height - height);

  const hostWidth = width + insets.left + insets.right;
  const hostHeight = height + insets.top + insets.bottom;
  const clamp = (value: number, room: number) => Math.round(Math.max(0, Math.min(value, room)));
  return {
    x: clamp(x - insets.left, Math.max(0, window.width - hostWidth)),
    y: clamp(y - insets.top, Math.max(0, window.height - hostHeight)),
    width: hostWidth,
    height: hostHeight,
  };
}

/** The corner of a measured tooltip in its host's view. */
export function placeTooltip(spec: TooltipPanel, measured: Size, bounds: OverlayHostBounds) {
  const { view, window } = bounds;
  const { x, y } = tooltipHostRect(spec, measured, window);
  const insets = tooltipInsets(spec.side ?? "top");
  return { left: x + insets.left - view.x, top: y + insets.top - view.y };
}
