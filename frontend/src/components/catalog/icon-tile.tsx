/*
 * Draws the tile around a catalogue icon, and a letter that can stand in for one. The tile works
 * out the icon's size and hands it to `children`, so that the two keep their proportions at
 * different sizes.
 */
import type { ReactNode } from "react";
import styled from "styled-components";
import { initialOf } from "#shared/runtime/ground/icons/first-character.ts";
import { smoothCorners } from "../tokens/corners.ts";

const Tile = styled.div`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  overflow: hidden;
  border: 1px solid var(--border);
  background: var(--fill-subtle);
  ${smoothCorners("var(--tile-radius)")}
`;

interface IconTileProps {
  size?: number;
  /** Draws the icon in the size that fits into the tile. */
  children: (iconSize: number) => ReactNode;
}

export function IconTile({ size = 44, children }: IconTileProps) {
  // A tile of 44 gets a radius of 18px and an icon of 34; one of 22 gets 9px and 17.
  const radius = `${Math.round((size * 18) / 44)}px`;
  return (
    <Tile style={{ width: size, height: size, "--tile-radius": radius }}>
      {children(Math.round((size * 34) / 44))}
    </Tile>
  );
}

const Letter = styled.span`
  color: var(--text-secondary);
  font-weight: 600;
  line-height: 1;
`;

export function LetterIcon({ name, size }: { name: string; size: number }) {
  // An icon size of 34 gives 14.28, so 14px.
  return <Letter style={{ fontSize: Math.round(size * 0.42) }}>{initialOf(name)}</Letter>;
}
