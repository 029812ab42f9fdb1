/*
 * Shows a picture in a small tile, or a letter on a coloured ground when there is no picture or it
 * fails to load. `src` is tried first, with a shimmering placeholder handed to `ArrivingImage`;
 * its error callback records the address, and the next render takes the letter path. Both paths
 * use the same `Tile`, so size and corners stay the same when one replaces the other.
 */
import { useState } from "react";
import styled from "styled-components";
import { initialOf } from "#shared/runtime/ground/icons/first-character.ts";
import { avatarInk, avatarTileBackground } from "#shared/runtime/ground/icons/seeded-avatar.ts";
import type { AvatarKind } from "#shared/types/avatar.ts";
import { ArrivingImage } from "../icon/arriving-image.tsx";
import { shimmerStyle } from "../spinner/shimmer.ts";
import { themed } from "../tokens/colors.ts";
import { smoothCorners } from "../tokens/corners.ts";

/**
 * The round form also resets `corner-shape`, so that the smoothed corners do not distort the
 * circle.
 */
const Tile = styled.span`
  display: inline-flex;
  flex: none;
  align-items: center;
  justify-content: center;
  overflow: hidden;
  border: 1px solid var(--border);
  color: ${themed(avatarInk())};
  font-weight: 600;
  line-height: 1;
  letter-spacing: -0.3px;
  user-select: none;
  ${smoothCorners("var(--radius-sm)")}

  &[data-round] {
    border-radius: 50%;
    corner-shape: round;
  }
`;

const Placeholder = styled.span`
  width: 100%;
  height: 100%;
  background: var(--bg-primary);
  ${shimmerStyle({ shimmerColor: "var(--bg-hover)", duration: 1.5 })}
`;

interface LetterTileProps {
  /** The id that the colour is made from. */
  seed: string;
  /**
   * Goes with `seed` into the choice of the background; it does not affect the letter.
   */
  kind: AvatarKind;
  label: string;
  size?: number;
  /**
   * In pixels, by default 40% of the size, rounded: a tile of 34 gets a letter of 14.
   */
  letterSize?: number;
  round?: boolean;
  /** A picture in place of the letter. */
  src?: string | null;
  className?: string;
}

/** A person, space or app as its picture or letter. */
export function LetterTile({
  seed,
  kind,
  label,
  size = 34,
  letterSize = Math.round(size * 0.4),
  round = false,
  src,
  className,
}: LetterTileProps) {
  // Holds the failed address, so another `src` gets its own try while the broken one is not asked
  // for again.
  const [brokenSrc, setBrokenSrc] = useState<string | null>(null);
  // `undefined` makes React leave the attribute out. A `false` would be written as
  // `data-round="false"`, which the selector `[data-round]` matches too, and the tile would turn
  // round.
  const isRound = round || undefined;

  if (src && src !== brokenSrc) {
    return (
      <Tile className={className} data-round={isRound} style={{ width: size, height: size }}>
        <ArrivingImage
          src={src}
          size={size}
          fadeMs={150}
          placeholder={<Placeholder />}
          onError={() => setBrokenSrc(src)}
        />
      </Tile>
    );
  }
  const background = themed(avatarTileBackground(seed, kind));
  return (
    <Tile
      className={className}
      data-round={isRound}
      style={{ width: size, height: size, background, fontSize: letterSize }}
    >
      {initialOf(label)}
    </Tile>
  );
}
