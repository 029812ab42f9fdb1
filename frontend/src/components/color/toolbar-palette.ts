/*
 * Derives the CSS variables of a browser toolbar from the theme colour of a page. The colour is
 * first made opaque over a fixed backdrop, and its luminance then decides once between light and
 * dark, which every later choice follows. Text that the parser can't read gets a second try
 * through the document, which knows all CSS colour names.
 */
import { luminance } from "#shared/theme/luminance.ts";
import { type Color, formatColor, layOver, mix, parseCssColor } from "./css-color.ts";

type ToolbarVariables = Record<`--browser-${string}`, string>;

interface ToolbarPalette {
  mode: "light" | "dark";
  vars: ToolbarVariables;
}

/** What shows through a colour that is not opaque. */
const backdrop: Color = { r: 32, g: 33, b: 36, a: 1 };
const black: Color = { r: 0, g: 0, b: 0, a: 1 };
const white: Color = { r: 255, g: 255, b: 255, a: 1 };
/**
 * Inks for text, borders and hover surfaces, which differ only in their alpha.
 */
const darkInk: Color = { r: 27, g: 31, b: 36, a: 1 };
const lightInk: Color = { r: 245, g: 247, b: 250, a: 1 };

/** The colours of a toolbar in the theme colour of a web page; none for incognito pages. */
export function browserToolbarPalette(text: unknown, incognito: boolean): ToolbarPalette | null {
  const color = incognito ? null : parseCssColor(text);
  if (!color) return null;
  // The backdrop is opaque, so the result is too. A fully transparent theme colour ends up as the
  // backdrop itself.
  const background = layOver(color, backdrop);
  const isLight = luminance(background.r, background.g, background.b) > 0.45;
  const choose = <Value>(light: Value, dark: Value) => (isLight ? light : dark);

  const ink = choose(darkInk, lightInk);
  // On a light toolbar inkAt(0.74, 0.72) gives "rgba(27, 31, 36, 0.740)".
  const inkAt = (light: number, dark: number) => formatColor(ink, choose(light, dark));
  // Moves away from the toolbar's own brightness, so that the field stands out: darker on light,
  // lighter on dark.
  const omnibox = formatColor(mix(background, choose(black, white), choose(0.09, 0.055)), 0.97);
  return {
    mode: choose("light", "dark"),
    vars: {
      "--browser-toolbar-bg": formatColor(background),
      "--browser-toolbar-fg": formatColor(ink),
      "--browser-toolbar-muted": inkAt(0.74, 0.72),
      "--browser-toolbar-disabled": inkAt(0.34, 0.36),
      "--browser-toolbar-hover": inkAt(0.08, 0.1),
      "--browser-toolbar-active": inkAt(0.12, 0.14),
      "--browser-toolbar-border": inkAt(0.12, 0.1),
      "--browser-omnibox-bg": omnibox,
      "--browser-omnibox-bg-focus": omnibox,
      "--browser-omnibox-panel-bg": omnibox,
      "--browser-omnibox-border": inkAt(0.08, 0.08),
      "--browser-omnibox-suggestions-border": inkAt(0.12, 0.12),
      "--browser-omnibox-focus-border": choose(
        "rgba(41, 98, 255, 0.72)",
        "rgba(138, 180, 248, 0.92)",
      ),
      "--browser-omnibox-focus-shadow": choose(
        "rgba(41, 98, 255, 0.18)",
        "rgba(138, 180, 248, 0.22)",
      ),
      "--browser-selection": choose("rgba(41, 98, 255, 0.22)", "rgba(138, 180, 248, 0.3)"),
      "--browser-omnibox-accent": choose("rgba(27, 92, 214, 0.92)", "#6baaff"),
      "--browser-toolbar-accent": choose("rgba(27, 92, 214, 0.96)", "#8ab4f8"),
    },
  };
}

/** The same for any colour that the document knows. */
export function resolveBrowserToolbarPalette(
  text: string,
  incognito: boolean,
): ToolbarVariables | null {
  const palette =
    browserToolbarPalette(text, incognito) ??
    browserToolbarPalette(resolveInDocument(text), incognito);
  return palette?.vars ?? null;
}

function resolveInDocument(text: string): string | null {
  const probe = document.createElement("span");
  probe.style.color = text;
  // The browser ignores a colour that it can't parse, and the style stays empty.
  if (!probe.style.color) return null;
  probe.hidden = true;
  document.body.append(probe);
  // Has to be read while the probe is in the document: the computed style is live and gives no
  // colour for a detached element. The name "rebeccapurple" comes back as "rgb(102, 51, 153)".
  const { color } = getComputedStyle(probe);
  probe.remove();
  return color;
}
