/*
 * Turns the CSS variables of the current theme into colours for the emulator, for the shell and
 * for search matches. Nothing is cached: each call reads the computed style of the root element
 * again, so callers must ask anew after a theme change.
 */
import type { ISearchOptions } from "@xterm/addon-search";
import type { ITheme } from "@xterm/xterm";

/** An emulator draws by itself, so it gets the colours of the theme as they are at the moment. */
export function terminalTheme(): ITheme {
  const background = readThemeVariable("--bg-main");
  const text = readThemeVariable("--text-primary");
  return {
    background,
    foreground: text,
    cursor: text,
    cursorAccent: background,
    selectionBackground: readThemeVariable("--text-muted"),
    black: background,
    red: readThemeVariable("--error"),
    green: "#69db7c",
    yellow: "#ffd43b",
    blue: "#74c0fc",
    magenta: "#da77f2",
    cyan: "#63e6be",
    white: "#e0e0e0",
    brightBlack: "#666666",
    brightRed: "#ff8787",
    brightGreen: "#8ce99a",
    brightYellow: "#ffe066",
    brightBlue: "#91d5ff",
    brightMagenta: "#e599f7",
    brightCyan: "#96f2d7",
    brightWhite: text,
  };
}

/** The same for the shell, whose programs may ask for them. */
export function shellColors(): string[] {
  const theme = terminalTheme();
  const named = ["black", "red", "green", "yellow", "blue", "magenta", "cyan", "white"] as const;
  // Builds the emulator's own key names, so "red" becomes "brightRed".
  const bright = named.map((name) => `bright${name[0]?.toUpperCase()}${name.slice(1)}`);
  // The order counts, since the result is a bare list without names: 8 plain colours, the same 8
  // bright ones, then foreground, background and cursor, 19 in all.
  const names = [...named, ...bright, "foreground", "background", "cursor"];
  return names.map((name) => String(theme[name as keyof ITheme]));
}

export function searchDecorations(): NonNullable<ISearchOptions["decorations"]> {
  const active = readThemeVariable("--warning");
  return {
    matchBackground: readThemeVariable("--bg-hover"),
    matchOverviewRuler: readThemeVariable("--text-muted"),
    activeMatchBackground: active,
    activeMatchColorOverviewRuler: active,
  };
}

/**
 * An undefined variable reads as an empty string, which is turned into an error here rather than
 * passed on as a colour.
 */
function readThemeVariable(name: string): string {
  const value = getComputedStyle(document.documentElement).getPropertyValue(name).trim();
  if (!value) throw new Error(`Missing theme CSS variable ${name}`);
  return value;
}
