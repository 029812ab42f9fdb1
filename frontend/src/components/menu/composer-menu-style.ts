import { css } from "styled-components";
import { raised } from "../tokens/colors.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { spacing } from "../tokens/sizes.ts";
import { surfaceGrain } from "../tokens/surfaces.ts";

/** The menus of the composer: its models, its mentions and what else its toolbar opens. */
export const composerMenuSurface = css`
  --bg-hover: var(--border);
  --bg-active: var(--fill-hover);
  position: relative;
  padding: ${spacing.sm}px;
  overflow: clip;
  border: 1px solid var(--border-strong);
  background: ${raised("--bg-sidebar")};
  box-shadow: 0 12px 40px var(--scrim);
  isolation: isolate;
  ${smoothCorners("26px")}
  ${surfaceGrain("sidebar", -1, 0.07)}
`;

export const composerMenuItem = css`
  border: none;
  outline: none;
  background: transparent;
  ${smoothCorners("22px")}

  &:hover,
  &[data-highlighted],
  &[data-state="open"] {
    background: var(--bg-hover);
  }
`;
