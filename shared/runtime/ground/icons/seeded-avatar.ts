import type { AvatarKind } from "../../../types/avatar.ts";
import { firstCharacter, initialOf } from "./first-character.ts";

// Letter tiles of users, spaces and apps have a colour that is made from an id, and so is the same
// on every device.

const hueOffsets: Record<AvatarKind, number> = { user: 0, space: 120, app: 240 };

/** A colour of each theme. */
export interface ThemeColors {
  light: string;
  dark: string;
}

export interface SeededAvatar {
  letter: string;
  hue: number;
  gradientStart: string;
  gradientEnd: string;
  foregroundColor: string;
}

export function seededHue(seed: string, kind: AvatarKind): number {
  let hash = 0;
  const text = `${kind}:${seed}`;
  for (let index = 0; index < text.length; index++) {
    hash = (Math.imul(hash, 31) + text.charCodeAt(index)) | 0;
  }
  const hue = ((((hash % 360) + 360) % 360) + hueOffsets[kind]) % 360;
  // No tile is yellow or green.
  return hue >= 18 && hue <= 165 ? (hue + 160) % 360 : hue;
}

export function avatarLetter(label: string): string {
  const letter = firstCharacter(label.trim());
  if (!letter) return "?";
  return /^[a-z]$/.test(letter) ? initialOf(letter) : letter;
}

export function seededAvatar(seed: string, label: string, kind: AvatarKind): SeededAvatar {
  const hue = seededHue(seed, kind);
  return {
    letter: avatarLetter(label),
    hue,
    gradientStart: `hsl(${hue}, 24%, 86%)`,
    gradientEnd: `hsl(${hue}, 26%, 68%)`,
    foregroundColor: "#0a0b0d",
  };
}

export function avatarTileBackground(seed: string, kind: AvatarKind): ThemeColors {
  const hue = seededHue(seed, kind);
  return { light: `hsl(${hue}, 56%, 74%)`, dark: `hsl(${hue}, 44%, 32%)` };
}

/** The letter's colour on a tile. */
export function avatarInk(): ThemeColors {
  return { light: "#111111", dark: "#ffffff" };
}

const tileSheen = "linear-gradient(180deg, rgba(255, 255, 255, 0.32), transparent 55%)";

export function appTileBackground({ gradientStart, gradientEnd }: SeededAvatar): string {
  return `${tileSheen}, linear-gradient(135deg, ${gradientStart} 0%, ${gradientEnd} 100%)`;
}

/** The colour of an app as "r, g, b", for tints of it. */
export function appAccentRgb(appId: string): string {
  return hslToRgb(seededHue(appId, "app"), 0.62, 0.58).join(", ");
}

function hslToRgb(hue: number, saturation: number, lightness: number): number[] {
  const chroma = saturation * Math.min(lightness, 1 - lightness);
  return [0, 8, 4].map((offset) => {
    const position = (offset + hue / 30) % 12;
    const share = Math.max(-1, Math.min(position - 3, 9 - position, 1));
    return Math.round(255 * (lightness - chroma * share));
  });
}
