/*
 * Derives the colours of an agent's face from two configured hex colours and the theme, and the
 * rhythm of its blinking from a seed. Colours are parsed into number triples, mixed with a
 * near-black or near-white, and turned back into hex only at the end, so contrast is measured on
 * unrounded values. Nothing is stored: the same input gives the same result.
 */
import { fnv1a } from "../../../fnv1a.ts";
import { luminance } from "../../../theme/luminance.ts";
import type { EffectiveTheme } from "../../../theme/theme-mode.ts";
import type { AgentAvatarConfig } from "../../../types/avatar.ts";

type Rgb = readonly [red: number, green: number, blue: number];

const darkest: Rgb = [11, 11, 11];
const lightest: Rgb = [250, 250, 250];
const fallback: Rgb = [59, 59, 59];

/** The least contrast at which eyes stand out from the face. */
const featureContrast = 4.5;

export interface AgentFacePalette {
  screenStart: string;
  screenEnd: string;
  headStart: string;
  headEnd: string;
  ring: string;
  feature: string;
  pupil: string;
}

/** The colours of an agent's face in a theme: those of its configuration, made fit to be seen. */
export function agentFacePalette(
  { faceColor, eyeColor }: AgentAvatarConfig,
  mode: EffectiveTheme,
): AgentFacePalette {
  const face = parseColor(faceColor);
  const isDark = mode === "dark";
  const screenStart = isDark ? mix(face, darkest, 0.8) : mix(face, lightest, 0.97);
  const screenEnd = isDark ? mix(face, darkest, 0.9) : mix(face, lightest, 0.91);
  const lowestContrast = (color: Rgb) =>
    Math.min(contrast(color, screenStart), contrast(color, screenEnd));

  let feature = parseColor(eyeColor);
  // The configured eye colour stays if it stands out at both ends of the screen gradient.
  // Otherwise the extreme with the better worst case replaces it, the dark one on a tie.
  if (lowestContrast(feature) < featureContrast) {
    feature = lowestContrast(darkest) >= lowestContrast(lightest) ? darkest : lightest;
  }
  // Has to follow the replacement above, since the pupil is set against the eye colour that is
  // really used.
  const pupil = contrast(darkest, feature) >= contrast(lightest, feature) ? darkest : lightest;
  return {
    screenStart: toHex(screenStart),
    screenEnd: toHex(screenEnd),
    headStart: toHex(mix(face, lightest, isDark ? 0.08 : 0.8)),
    headEnd: toHex(isDark ? mix(face, darkest, 0.25) : mix(face, lightest, 0.68)),
    ring: toHex(mix(face, lightest, isDark ? 0.35 : 0.6)),
    feature: toHex(feature),
    pupil: toHex(pupil),
  };
}

/** How long a face's blink cycle lasts, and how far into it the face starts: no two blink together. */
export function blinkTiming(seed: string): { cycleMs: number; startMs: number } {
  const hash = fnv1a(seed);
  // Gives 4200 to 6499 ms for a hash that is a non-negative integer.
  const cycleMs = 4200 + (hash % 2300);
  return { cycleMs, startMs: (hash >>> 8) % cycleMs };
}

function parseColor(color: string): Rgb {
  // Names such as "red" and short forms such as "#abc" take the fallback too.
  if (!/^#[0-9a-f]{6}$/i.test(color)) return fallback;
  const value = Number.parseInt(color.slice(1), 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
}

function toHex(color: Rgb): string {
  // The padding keeps two digits per channel: 11 becomes "0b".
  return `#${color.map((channel) => Math.round(channel).toString(16).padStart(2, "0")).join("")}`;
}

function mix(a: Rgb, b: Rgb, share: number): Rgb {
  const channel = (index: 0 | 1 | 2) => a[index] * (1 - share) + b[index] * share;
  return [channel(0), channel(1), channel(2)];
}

function contrast(a: Rgb, b: Rgb): number {
  const first = luminance(...a);
  const second = luminance(...b);
  return (Math.max(first, second) + 0.05) / (Math.min(first, second) + 0.05);
}
