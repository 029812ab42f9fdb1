/*
 * Holds the colours of the dark theme and derives those of the light one from them when the module
 * loads. For each variable, `lightValue` takes a fixed light colour if there is one, and otherwise
 * inverts the channels of the dark one, with a steeper curve for some surfaces and a darker result
 * for muted text. `THEME_PALETTES` offers both results, and `paletteDeclarations` turns a palette
 * into style text. A change to a dark colour thus also changes the light one, unless that is
 * fixed.
 */
import { mapNeutralColor } from "./neutral-color.ts";
import { type EffectiveTheme, frameColors } from "./theme-mode.ts";

/** The style variables through which every view takes its colours. */
export const ThemeToken = {
  BG_DEEP: "--bg-deep",
  BG_SIDEBAR: "--bg-sidebar",
  BG_MAIN: "--bg-main",
  BG_PRIMARY: "--bg-primary",
  BG_ELEVATED: "--bg-elevated",
  BG_HOVER: "--bg-hover",
  BG_ACTIVE: "--bg-active",
  CARD_BG: "--card-bg",
  CARD_BG_HOVER: "--card-bg-hover",
  TEXT_PRIMARY: "--text-primary",
  TEXT_SECONDARY: "--text-secondary",
  TEXT_MUTED: "--text-muted",
  TEXT_SIDEBAR: "--text-sidebar",
  TEXT_SIDEBAR_MUTED: "--text-sidebar-muted",
  ACCENT: "--accent",
  ACCENT_SOFT: "--accent-soft",
  ACCENT_HOVER: "--accent-hover",
  ACCENT_FG: "--accent-fg",
  BLUE: "--blue",
  BLUE_STRONG: "--blue-strong",
  CYAN: "--cyan",
  PURPLE: "--purple",
  ORANGE: "--orange",
  SUCCESS: "--success",
  WARNING: "--warning",
  ERROR: "--error",
  BORDER: "--border",
  BORDER_STRONG: "--border-strong",
  BORDER_VISIBLE: "--border-visible",
  FILL_FAINT: "--fill-faint",
  FILL_SUBTLE: "--fill-subtle",
  FILL_HOVER: "--fill-hover",
  SCRIM: "--scrim",
  SCRIM_STRONG: "--scrim-strong",
  ON_MEDIA_TEXT: "--on-media-text",
  GLASS_BG: "--glass-bg",
  POPOVER_BG: "--popover-bg",
  MODAL_BG: "--modal-bg",
  WALLPAPER_BG: "--tovane-wallpaper-bg",
  WALLPAPER_OVERLAY_BG: "--tovane-wallpaper-overlay-bg",
  MODAL_SURFACE_BG: "--tovane-modal-surface-bg",
  SHELL_SURFACE_BG: "--tovane-shell-surface-bg",
  BROWSER_FRAME_BG: "--tovane-browser-frame-bg",
  INCOGNITO_BG: "--incognito-bg",
  INCOGNITO_BG_ELEVATED: "--incognito-bg-elevated",
  INCOGNITO_BORDER: "--incognito-border",
  INCOGNITO_TEXT: "--incognito-text",
  INCOGNITO_TEXT_MUTED: "--incognito-text-muted",
} as const;

export type ThemeTokenVariable = (typeof ThemeToken)[keyof typeof ThemeToken];
/**
 * As a record over all variables it makes the compiler demand a dark value for each new token.
 */
export type ThemePalette = Record<ThemeTokenVariable, string>;

/**
 * The light palette is built in this order, which is that of `ThemeToken`.
 */
export const THEME_TOKEN_VARIABLES: readonly ThemeTokenVariable[] = Object.values(ThemeToken);

/**
 * A colour without an entry in `fixedLight` must have a form that `mapNeutralColor` reads: three
 * or six hexadecimal digits, `rgb()`, `rgba()` or `transparent`. Any other form throws while the
 * module loads.
 */
const dark: ThemePalette = {
  "--bg-deep": "#0d0d0d",
  "--bg-sidebar": "#161616",
  "--bg-main": "#181818",
  "--bg-primary": "#2a2a2a",
  "--bg-elevated": "#252525",
  "--bg-hover": "#3a3a3a",
  "--bg-active": "#424242",
  "--card-bg": "#212121",
  "--card-bg-hover": "#202022",
  "--text-primary": "#ececec",
  "--text-secondary": "#b4b4b4",
  "--text-muted": "#999999",
  "--text-sidebar": "#e6e6e6",
  "--text-sidebar-muted": "#aaaaaa",
  "--accent": "#ffffff",
  "--accent-soft": "rgba(255, 255, 255, 0.08)",
  "--accent-hover": "#e5e5e5",
  "--accent-fg": "#000000",
  "--blue": "#5e9eff",
  "--blue-strong": "#1d4ed8",
  "--cyan": "#64d2ff",
  "--purple": "#a78bfa",
  "--orange": "#f97316",
  "--success": "#4ade80",
  "--warning": "#fbbf24",
  "--error": "#f87171",
  "--border": "rgba(255, 255, 255, 0.08)",
  "--border-strong": "rgba(255, 255, 255, 0.15)",
  "--border-visible": "rgba(255, 255, 255, 0.22)",
  "--fill-faint": "rgba(255, 255, 255, 0.04)",
  "--fill-subtle": "rgba(255, 255, 255, 0.06)",
  "--fill-hover": "rgba(255, 255, 255, 0.10)",
  "--scrim": "rgba(0, 0, 0, 0.40)",
  "--scrim-strong": "rgba(0, 0, 0, 0.65)",
  "--on-media-text": "#ffffff",
  "--glass-bg": "rgba(35, 35, 35, 0.85)",
  "--popover-bg": "rgb(22, 22, 24)",
  "--modal-bg": "rgb(16, 16, 18)",
  "--tovane-wallpaper-bg": "#141414",
  "--tovane-wallpaper-overlay-bg": "transparent",
  "--tovane-modal-surface-bg": "rgba(17, 17, 17, 0.82)",
  "--tovane-shell-surface-bg": "#181818",
  "--tovane-browser-frame-bg": frameColors.dark,
  "--incognito-bg": "#140a24",
  "--incognito-bg-elevated": "#1e162a",
  "--incognito-border": "rgba(138, 92, 246, 0.28)",
  "--incognito-text": "#f2ecff",
  "--incognito-text-muted": "rgba(242, 236, 255, 0.78)",
};

/** Accents, main surfaces, scrims and incognito colours have light values of their own. */
const fixedLight: Partial<ThemePalette> = {
  "--bg-sidebar": "#d4d4d4",
  "--bg-main": "#e1e1e1",
  "--bg-primary": "#ececec",
  "--bg-elevated": "#f2f2f2",
  "--bg-hover": "#dcdcdc",
  "--bg-active": "#d0d0d0",
  "--card-bg": "#d6d6d6",
  "--blue": "#1d4ed8",
  "--blue-strong": "#1d4ed8",
  "--cyan": "#155e75",
  "--purple": "#6d28d9",
  "--orange": "#9a3412",
  "--success": "#166534",
  "--warning": "#854d0e",
  "--error": "#a51a1a",
  "--scrim": "rgba(0, 0, 0, 0.30)",
  "--scrim-strong": "rgba(0, 0, 0, 0.55)",
  "--on-media-text": "#ffffff",
  "--tovane-shell-surface-bg": "#e1e1e1",
  "--tovane-browser-frame-bg": frameColors.light,
  "--incognito-bg": "#f1ebf8",
  "--incognito-bg-elevated": "#e2dbea",
  "--incognito-border": "rgba(124, 58, 237, 0.22)",
  "--incognito-text": "#3d246b",
  "--incognito-text-muted": "rgba(61, 36, 107, 0.80)",
};

/** Surfaces that lie close together in the dark are spread when they are inverted. */
const stretchedSurfaces: ReadonlySet<ThemeTokenVariable> = new Set([
  "--bg-deep",
  "--card-bg-hover",
  "--glass-bg",
  "--popover-bg",
  "--modal-bg",
  "--tovane-wallpaper-bg",
  "--tovane-modal-surface-bg",
]);

/**
 * Keeps 0 to 255 within that range, so it needs no clamping.
 */
const invert = (channel: number) => 255 - channel;

/**
 * Takes one and a half steps down for each step up in the dark: 22 becomes 255 - 33 = 222, and 24
 * becomes 255 - 36 = 219, so a distance of 2 grows to 3. Channels above 170 would fall below 0,
 * hence the clamp.
 */
const invertStretched = (channel: number) => clampChannel(255 - Math.round(channel * 1.5));

/** Muted text needs more contrast on a light ground than plain inversion gives. */
const invertMuted = (channel: number) => clampChannel(Math.round(invert(channel) * 0.85));

/**
 * A channel outside this range would not fit the two hexadecimal digits that `mapNeutralColor`
 * writes.
 */
function clampChannel(channel: number): number {
  return Math.min(255, Math.max(0, channel));
}

/** Black shows less than white at the same opacity, so light overlays are half again as dense. */
function strengthenAlpha(color: string): string {
  // Matches only the spacing with which `mapNeutralColor` writes `rgba()`. Hexadecimal colours,
  // `rgb()` and `transparent` pass through unchanged.
  return color.replace(/^(rgba\(.*, )([\d.]+)\)$/, (_, channels: string, alpha: string) => {
    // Two decimals cut off what floating point adds: 0.10 becomes 0.15, and 0.15 becomes 0.22. An
    // opacity above two thirds would exceed 1 and is capped.
    const strengthened = Math.min(1, Number((Number(alpha) * 1.5).toFixed(2)));
    return `${channels}${strengthened})`;
  });
}

/**
 * The order of the cases matters: a fixed value wins over any derivation, even for a variable that
 * is also among the stretched surfaces.
 */
function lightValue(variable: ThemeTokenVariable): string {
  const fixed = fixedLight[variable];
  if (fixed) return fixed;
  // Returns before the alpha is strengthened, so these surfaces stay as translucent as in the
  // dark: `--glass-bg` keeps its 0.85 while its channels go from 35 to 202.
  if (stretchedSurfaces.has(variable)) return mapNeutralColor(dark[variable], invertStretched);
  // For muted text 153 is inverted to 102 and then darkened to 87, so `#999999` becomes `#575757`.
  const map = variable === ThemeToken.TEXT_MUTED ? invertMuted : invert;
  return strengthenAlpha(mapNeutralColor(dark[variable], map));
}

/**
 * Runs at load and so has to stand below the constants that `lightValue` uses; further up, they
 * could not be read yet.
 */
const light = Object.fromEntries(
  THEME_TOKEN_VARIABLES.map((variable) => [variable, lightValue(variable)]),
) as ThemePalette;

export const THEME_PALETTES: Record<EffectiveTheme, ThemePalette> = { dark, light };

/** A palette as style declarations, one line a variable. */
export function paletteDeclarations(palette: ThemePalette): string {
  // Joins the lines without a line break at the end and without a selector or braces, which the
  // caller has to supply where they are needed.
  return Object.entries(palette)
    .map(([variable, value]) => `${variable}: ${value};`)
    .join("\n");
}
