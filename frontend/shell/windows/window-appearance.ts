/** The window's background, which the page also paints its boot overlay by. */
export interface WindowAppearance {
  mode: keyof typeof WINDOW_APPEARANCE_PRESETS;
  bodyBackground: string;
  bootOverlayBackground: string;
  rootOverlayBackground: string;
  nativeGlassEnabled: boolean;
  macTransparent: boolean;
  macVibrancy: string | null;
  windowBackgroundColor: string;
}

const solid = {
  bodyBackground: "transparent",
  bootOverlayBackground: "#181818",
  rootOverlayBackground: "transparent",
  macVibrancy: null,
  macTransparent: false,
  windowBackgroundColor: "#181818",
};

const WINDOW_APPEARANCE_PRESETS = {
  solid,
  vibrant: {
    ...solid,
    rootOverlayBackground: "rgba(13, 13, 13, 0.62)",
    macVibrancy: "sidebar",
    macTransparent: true,
  },
};

/**
 * As long as this is `solid`, macOS gets the same values as the other platforms, and
 * `nativeGlassEnabled` is false there too.
 */
const WINDOW_APPEARANCE_MODE: WindowAppearance["mode"] = "solid";

export function getWindowAppearance(platform: string): WindowAppearance {
  const preset = WINDOW_APPEARANCE_PRESETS[WINDOW_APPEARANCE_MODE];
  // Only these two fields depend on the platform. With `vibrant`, Linux would still get the
  // translucent `rootOverlayBackground` of the preset, but `macVibrancy` null and so no native
  // glass. They stand after the spread below, or the preset's own would win.
  const { macVibrancy, macTransparent } = platform === "darwin" ? preset : solid;
  return {
    ...preset,
    mode: WINDOW_APPEARANCE_MODE,
    macVibrancy,
    macTransparent,
    nativeGlassEnabled: macVibrancy !== null,
  };
}
