import styled, { css } from "styled-components";
import { raised, tint } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";

export const composerRadius = 40;

/** Shared with the list of suggestions, which forms one shape with the box. */
export const composerSurface = css`
  border: 1px solid var(--border-strong);
  background: ${raised("--chat-input-bg")};
`;

const rings = {
  browse: { role: "--blue", border: 0.45, ring: 0.1 },
  copy: { role: "--success", border: 0.45, ring: 0.12 },
  drag: { role: "--blue", border: 0.8, ring: 0.25 },
};

function ringStyle({ role, border, ring }: (typeof rings)["drag"]) {
  return `border-color: ${tint(role, border)}; box-shadow: 0 0 0 3px ${tint(role, ring)};`;
}

export const Box = styled.div<{ $ring?: keyof typeof rings }>`
  ${composerSurface}
  ${smoothCorners(`${composerRadius}px`)}
  position: relative;
  display: flex;
  flex-direction: column;
  gap: 14px;
  min-width: 0;
  padding: 14px 10px 10px;
  transition: border-color 150ms ease-out, box-shadow 150ms ease-out;
  ${({ $ring }) => $ring && ringStyle(rings[$ring])}
`;

/** Chips and text begin where the glyph of the toolbar's first button does. */
export const Content = styled.div`
  display: flex;
  flex-direction: column;
  gap: 10px;
  padding: 0 8px;
`;
