import { css } from "styled-components";

export const fontSizes = { title: 16, body: 13, small: 12 };
export const bodyLineHeight = 1.5;

export const spacing = { xs: 2, sm: 4, field: 6, md: 8, lg: 12, xl: 16 };
export const cardPadding = `${spacing.xl}px ${spacing.xl + 4}px`;

export type ControlSize = "sm" | "md" | "lg";

/** Text inputs and other controls of a field's shape. */
export const controlSizes = {
  sm: { height: 28, paddingX: 10, fontSize: 12, radius: "8px" },
  md: { height: 32, paddingX: 12, fontSize: 13, radius: "11px" },
  lg: { height: 38, paddingX: 14, fontSize: 14, radius: "13px" },
};

export function controlSizeStyle(size: ControlSize = "md") {
  const { height, paddingX, fontSize, radius } = controlSizes[size];
  return css`
    height: ${height}px;
    padding-inline: ${paddingX}px;
    font-size: ${fontSize}px;
    --field-radius: ${radius};
  `;
}

/** The mark before a list row that streams, has news or rests. */
export const statusDotStyle = {
  size: 6,
  borderWidth: 1.5,
  idleFill: "transparent",
  idleOpacity: 0.5,
  pulseMs: 1500,
  pulseOpacity: 0.6,
  pulseScale: 0.9,
};

/** The strip at the top of a window that holds its controls. */
export const titleStripHeight = 40;

const macControls = { inset: 12, button: 14, gap: 6 };

/** The width that a title bar leaves free for the window's own controls. */
export function windowControlsReserve(layout?: string): number {
  if (layout === "windows") return 3 * 40;
  if (layout === "linux") return 3 * 28 + 2 * 5 + 12;
  return macControls.inset + 3 * macControls.button + 2 * macControls.gap;
}
