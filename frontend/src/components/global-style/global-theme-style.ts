import { paletteDeclarations, THEME_PALETTES } from "#shared/theme/palettes.ts";
import { tint } from "../tokens/colors.ts";

/** Grounds and shadows, by which else the focus and the current row are seen, are gone where the system sets the colours. */
const forcedColors = `
@media (forced-colors: active) {
  :is(
    [aria-current]:not([aria-current="false"]), [aria-selected="true"], [aria-pressed="true"],
    [data-active="true"], [data-selected="true"], [data-cursor], [data-highlighted],
    [data-find-match], [data-find-active], .cm-searchMatch, .selectedCell
  ) { outline: 1px solid Highlight; outline-offset: -1px; }
  *:focus-visible { outline: 3px solid Highlight !important; outline-offset: -3px; }
  :root :is([role="switch"], div[role="progressbar"]) { outline: 1px solid; }
  :root [role="switch"] > span { background: ButtonText; }
  :root [role="switch"][aria-checked="true"], :root [role="progressbar"] > div { background: Highlight; }
  :root [role="switch"][aria-checked="true"] > span { background: HighlightText; }
  [role="deletion"] { text-decoration: line-through; }
  [role="insertion"] { border-inline-start: 3px double; }
  /* The caret would stand below it. */
  :is(input, textarea, [contenteditable]):focus-visible { outline-offset: 1px; }
}
`;

/**
 * Arabic, Hebrew and Persian are written from right to left, also among texts in other languages. All items of a list
 * stand beside their signs, and all cells of a column at one side.
 */
const ownDirections = `
:where(p, h1, h2, h3, h4, h5, h6, li, th, td, input, textarea) { unicode-bidi: plaintext; }
:where([dir="auto"]) { text-align: start; }
:where([dir="auto"] > li, [dir="auto"] :is(th, td)) { text-align: -webkit-match-parent; }
:where(pre, code) { direction: ltr; unicode-bidi: isolate; text-align: left; }
`;

/**
 * The theme's variables and the reset that every element relies on. Each page's document holds it
 * before any script runs; a change of the theme changes one attribute and renders nothing again.
 */
export const GlobalThemeStyle = `
:root, :root[data-theme="dark"] {
  color-scheme: dark;
  ${paletteDeclarations(THEME_PALETTES.dark)}
  --radius-sm: 4px;
  --radius-md: 6px;
  --radius-lg: 10px;
  --radius-xl: 14px;
  --background: 0 0% 13%;
  --foreground: 0 0% 93%;
  --primary: 0 0% 100%;
  --primary-foreground: 0 0% 13%;
  --muted: 0 0% 19%;
  --muted-foreground: 0 0% 71%;
  --ring: 0 0% 100%;
  --radius: 0.5rem;
  --shadow-sm: 0 1px 2px rgba(0, 0, 0, 0.5);
  --shadow-md: 0 4px 16px rgba(0, 0, 0, 0.6);
  --chrome-divider: ${tint("--border", 0.55)};
  --tab-fill-current: #333333;
  --tab-fill-selected: rgba(255, 255, 255, 0.11);
  --tab-fill-hover: rgba(255, 255, 255, 0.06);
  --chat-input-bg: var(--bg-elevated);
  --browser-frame-bg: var(--tovane-shell-surface-bg);
  --omnibox-ghost-accent: var(--blue);
  --omnibox-ghost-wash: rgba(138, 180, 248, 0.3);
  --omnibox-line-height: 20px;
  --omnibox-font-size: 13px;
  --font-mono: 'SF Mono', 'JetBrains Mono', Monaco, Consolas, 'Noto Sans Mono', 'DejaVu Sans Mono', monospace;
  --code-bg: var(--bg-main);
  --code-fg: var(--text-primary);
}
:root[data-theme="light"] {
  color-scheme: light;
  ${paletteDeclarations(THEME_PALETTES.light)}
  --background: 0 0% 100%;
  --foreground: 0 0% 9%;
  --primary: 0 0% 7%;
  --primary-foreground: 0 0% 100%;
  --muted: 0 0% 92%;
  --muted-foreground: 0 0% 32%;
  --ring: 0 0% 7%;
  --shadow-sm: 0 1px 2px rgba(0, 0, 0, 0.12);
  --shadow-md: 0 4px 16px rgba(0, 0, 0, 0.18);
  --tab-fill-current: #ffffff;
  --tab-fill-selected: var(--fill-subtle);
  --tab-fill-hover: ${tint("--bg-main", 0.45)};
  --chat-input-bg: #d4d4d4;
  --omnibox-ghost-accent: var(--blue-strong);
}
/* Else Korean breaks within its words. */
:root:lang(ko) { word-break: keep-all; overflow-wrap: break-word; }
*, *::before, *::after {
  box-sizing: border-box;
  margin: 0;
  padding: 0;
  font-family: -apple-system, BlinkMacSystemFont, 'Segoe UI', system-ui, sans-serif;
}
input, button, textarea, select { font: inherit; }
${ownDirections}
button { cursor: default; }
*:focus, *:focus-visible { outline: none; }
${forcedColors}
`;
