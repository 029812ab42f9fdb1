import { errorScreenStyle } from "#shared/error-screen/error-screen-style.ts";
import { textFields } from "#shared/runtime/ground/page/text-fields.ts";
import { bootLogoStyle } from "../../components/boot-logo/boot-logo.tsx";
import { GlobalThemeStyle } from "../../components/global-style/global-theme-style.ts";
import { tint } from "../../components/tokens/colors.ts";
import { documentLayers } from "../../components/tokens/layers.ts";

/** What can be selected in a page that otherwise behaves like a native window. */
const selectable = [
  textFields,
  "pre",
  "code",
  ".selectable",
  "[data-selectable]",
  ".xterm",
  ".cm-content",
  ".ProseMirror",
  '[class*="Markdown"]',
  '[class*="markdown"]',
].join(", ");

/** The document never scrolls: native views are placed by the rectangles of its elements. */
const frame = `
html, body, #root { width: 100%; height: 100%; overflow: clip; overscroll-behavior: none; }
html, body { background: var(--bg-main, #181818); }
#root { position: relative; }
body {
  color: var(--text-primary);
  -webkit-font-smoothing: antialiased;
  -moz-osx-font-smoothing: grayscale;
}
[data-native-glass="1"], [data-native-glass="1"] :is(body, #root) { background: transparent; }
`;

/** Safari only knows the name with a prefix, which styled-components writes too: one without the other would hold. */
const userSelect = (value: string) => `-webkit-user-select: ${value}; user-select: ${value};`;

const selection = `
::selection { background: ${tint("--blue", 0.2)}; }
#root { ${userSelect("none")} cursor: default; }
#root :where(${selectable}) { ${userSelect("text")} cursor: text; }
#root :is(button, [role="button"], [role="tab"], [role="menuitem"], [role="toolbar"], [role="tablist"]) { cursor: default; }
#root [data-selectable] a { cursor: pointer; }
#root [data-selectable] svg { cursor: inherit; }
#root [data-selectable] [data-chrome], #root [data-selectable] [data-chrome] * { ${userSelect("none")} cursor: default; }
#root :focus { outline: none; }
[data-walking] #root :focus-visible:not(${textFields}, [role="log"]) { outline: 2px solid var(--blue); outline-offset: -2px; }
`;

/** The standard properties would switch off the detailed ones where a browser knows both. */
const scrollbars = `
::-webkit-scrollbar { width: 8px; height: 8px; }
::-webkit-scrollbar-track, ::-webkit-scrollbar-corner { background: transparent; }
::-webkit-scrollbar-thumb { border-radius: 4px; background: var(--border-visible); }
::-webkit-scrollbar-thumb:hover { background: var(--text-muted); }
@supports not selector(::-webkit-scrollbar) {
  * { scrollbar-width: thin; scrollbar-color: var(--border-visible) transparent; }
}
`;

/** The terminal measures one character and trusts that all are alike. */
const terminal = `
.xterm {
  font: normal 13px/1 Menlo, Monaco, "Courier New", monospace;
  letter-spacing: 0;
  text-transform: none;
}
.xterm * { font: inherit; }
`;

const threadRhythm = `
:root {
  --tool-hover-brightness: 1.45;
  --poster-hover-brightness: 1.08;
  --tool-chevron-gap: 8px;
  --tool-body-size: 14px;
  --tool-group-gap: 16px;
  --tool-block-gap: 16px;
  --tool-child-gap: 8px;
  --tool-sibling-gap: 6px;
  --tool-body-bg: var(--code-bg);
}
:root[data-theme="light"] { --tool-hover-brightness: 0.78; --poster-hover-brightness: 0.94; }
`;

const animations = `
@keyframes pulse { 50% { opacity: 0.4; } }
@keyframes spin { to { transform: rotate(360deg); } }
@keyframes slideUp { from { opacity: 0; transform: translateY(10px); } }
@keyframes slideIn { from { opacity: 0; transform: translateX(20px); } }
@keyframes statusPulse { 50% { opacity: 0.5; transform: scale(0.85); } }
`;

const bootOverlay = `
#boot-overlay {
  position: fixed;
  inset: 0;
  z-index: ${documentLayers.bootOverlay};
  display: flex;
  align-items: center;
  justify-content: center;
  background: var(--bg-main, #181818);
  pointer-events: none;
  transition: opacity 520ms cubic-bezier(0.22, 1, 0.36, 1);
}
#boot-overlay[data-dismissed] { opacity: 0; }
`;

const windowControls = `
#window-controls {
  position: fixed;
  top: 0;
  z-index: ${documentLayers.windowControls};
  height: 40px;
  -webkit-app-region: drag;
}
#window-controls[data-shell-hidden] { opacity: 0; pointer-events: none; }
`;

/** The whole style of the main page, in its document from the first frame on. */
export const mainPageStyle = [
  GlobalThemeStyle,
  frame,
  selection,
  scrollbars,
  terminal,
  threadRhythm,
  animations,
  bootLogoStyle,
  bootOverlay,
  errorScreenStyle,
  windowControls,
].join("");

/** All that is drawn there lies above the window's other pages. */
const panelFrame = `
html, body, #overlay-root { width: 100%; height: 100%; overflow: clip; background: transparent; }
body { color: var(--text-primary); font-size: 13px; pointer-events: none; -webkit-font-smoothing: antialiased; }
/* Glass can't blur what another page draws beneath, and its text would show through. */
#overlay-root { --glass-bg: var(--bg-elevated); --tovane-modal-surface-bg: var(--modal-bg); }
`;

/** The style of the page that only draws panels. */
export const panelPageStyle = [
  GlobalThemeStyle,
  panelFrame,
  `::selection { background: ${tint("--blue", 0.2)}; }`,
  scrollbars,
  threadRhythm,
  animations,
].join("");

/** It has no ground of its own: only what stands on it is seen, and takes the pointer. */
const ambientFrame = `
html, body, #ambient-root { width: 100%; height: 100%; overflow: clip; background: transparent; }
body {
  --thread-bg: var(--bg-elevated);
  color: var(--text-primary);
  font-size: 13px;
  user-select: none;
  pointer-events: none;
  -webkit-font-smoothing: antialiased;
}
`;

/** The style of the voice assistant's window. It lies above other programs, and is dark in every theme. */
export const ambientPageStyle = [
  GlobalThemeStyle,
  ambientFrame,
  scrollbars,
  threadRhythm,
  animations,
].join("");
