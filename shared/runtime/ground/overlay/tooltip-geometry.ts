import type { OverlayHostBounds, PanelSide, TooltipPanel } from "../../../types/overlay.ts";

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

/** The corner of a measured tooltip in its host's view; the host places its view by the same rule. */
export function placeTooltip(spec: TooltipPanel, measured: Size, bounds: OverlayHostBounds) {
  const { anchor, side = "top", align = "center", sideOffset = 6 } = spec;
  const insets = tooltipInsets(side);
  const width = Math.max(1, Math.ceil(measured.width));
  const height = Math.max(1, Math.ceil(measured.height));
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

  const { view, window } = bounds;
  const clamp = (value: number, room: number) => Math.round(Math.max(0, Math.min(value, room)));
  const maxX = window.width - width - insets.left - insets.right;
  const maxY = window.height - height - insets.top - insets.bottom;
  return {
    left: clamp(x - insets.left, Math.max(0, maxX)) + insets.left - view.x,
    top: clamp(y - insets.top, Math.max(0, maxY)) + insets.top - view.y,
  };
}
