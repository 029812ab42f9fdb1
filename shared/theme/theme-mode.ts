export type ThemeMode = "system" | "light" | "dark";

/** What a page is drawn in: "system" is resolved to one of these. */
export type EffectiveTheme = "light" | "dark";

export function isThemeMode(value: unknown): value is ThemeMode {
  return value === "system" || value === "light" || value === "dark";
}

export function themeStorageKey(env: string): string {
  return `tovane:${env}:theme`;
}

/** Carries `{ theme }` to all pages of the program when the effective theme of one changes. */
export const themeChannel = "tovane-theme";

/** The one colour that a page's scripts need: the shell paints the frame of its window in it. */
export const frameColors: Record<EffectiveTheme, string> = { dark: "#181818", light: "#e1e1e1" };
