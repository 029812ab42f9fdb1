/*
 * Draws a square tile with one letter for an app. `seededAvatar` turns the id and name into a
 * letter and colours, which the component passes to the style as CSS variables. The style layers a
 * flat colour over the tile's background and a grain on top of both, below the letter. Lists
 * around it can shift that balance through variables of their own.
 */
import type { CSSProperties } from "react";
import styled from "styled-components";
import { appTileBackground, seededAvatar } from "#shared/runtime/ground/icons/seeded-avatar.ts";
import { smoothCorners, tileRadius } from "../tokens/corners.ts";
import { grainImage } from "../tokens/surfaces.ts";

/** Lists restyle all tiles inside them through the `--app-tile-…` variables and the class. */
const Tile = styled.span`
  --flat-share: calc(var(--app-tile-flat, 0) * 100%);
  --flat-layer: color-mix(in srgb, var(--flat-color) var(--flat-share), transparent);
  position: relative;
  display: inline-flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: var(--size);
  height: var(--size);
  overflow: hidden;
  isolation: isolate;
  background: linear-gradient(var(--flat-layer), var(--flat-layer)), var(--tile-background);
  box-shadow: var(
    --app-tile-shadow,
    0 calc(var(--size) * 0.06) calc(var(--size) * 0.16) var(--scrim),
    inset 0 0 0 1px var(--border-strong)
  );
  color: var(--app-tile-fg, var(--letter-color));
  font-size: calc(var(--size) / 2);
  font-weight: 600;
  line-height: 1;
  user-select: none;
  ${smoothCorners("var(--tile-radius)")}

  &::before {
    content: "";
    position: absolute;
    inset: 0;
    z-index: -1;
    background: ${grainImage} 0 0 / calc(var(--size) * 1.1);
    mix-blend-mode: soft-light;
    opacity: var(--app-tile-grain, 0.45);
  }
`;

interface AppLetterTileProps {
  appId?: string | null;
  appName?: string | null;
  size?: number;
  /**
   * In pixels; without it `tileRadius` derives the corner from the size. A radius of 0 is kept.
   */
  radius?: number;
}

/** Stands for an app without a picture: its letter, in a colour made from its id. */
export function AppLetterTile({ appId, appName, size = 14, radius }: AppLetterTileProps) {
  // `||` replaces empty texts as well as null, so apps without an id are all seeded with
  // `default`, and one without a name is given `?` as its name.
  const avatar = seededAvatar(appId || "default", appName || "?", "app");
  // The flat colour has the hue of the avatar but fixed saturation and lightness. It stays
  // invisible while `--app-tile-flat` is unset, because its share is then 0%; at 1 it covers the
  // background fully.
  const style = {
    "--size": `${size}px`,
    "--tile-radius": `${radius ?? tileRadius(size)}px`,
    "--tile-background": appTileBackground(avatar),
    "--flat-color": `hsl(${avatar.hue}, 26%, 42%)`,
    "--letter-color": avatar.foregroundColor,
  } as CSSProperties;
  return (
    <Tile className="app-letter-tile" style={style} aria-hidden="true">
      {avatar.letter}
    </Tile>
  );
}
