import type { Size } from "#platform/desktop/contract.ts";

/** What the script in a popup tells. */
export type PopupWord = { type: "close" } | ({ type: "size"; isCanvasDark: boolean } & Size);

export const popupRadius = 10;

const closeEvent = "tovane-close-popup";

/** Chromium closes only what a script has opened. Runs among the scripts of the extension. */
export const closeScript = `window.close = () => void dispatchEvent(new Event("${closeEvent}"));`;

/** Tells of that alone. Runs beside them. */
export const tellCloseScript = `addEventListener("${closeEvent}", () => tellProgram('{"type":"close"}'));`;

/** Runs beside them. A popup is as large as its content, and goes by Escape unless it has a use for that. */
export const popupScript = `(${watchPopup})("${closeEvent}", ${popupRadius})`;

function watchPopup(closeEventName: string, radius: number) {
  if (window.top !== window) return;
  const { tellProgram } = globalThis as unknown as { tellProgram(text: string): void };
  const tell = (word: object) => tellProgram(JSON.stringify(word));
  const close = () => tell({ type: "close" });
  addEventListener(closeEventName, close);
  addEventListener("keydown", (event) => {
    // The listeners of the extension come later.
    if (event.key === "Escape") setTimeout(() => event.defaultPrevented || close());
  });

  /** A width that the page has not chosen is that of its longest word, as in all browsers. */
  const measure = () => {
    const { documentElement: root } = document;
    // Others are part of a size that it has already.
    const leastOf = (size: string) => (size.endsWith("px") ? size : "0");
    const { minWidth, minHeight } = getComputedStyle(root);
    const least = `min-width: ${leastOf(minWidth)} !important; min-height: ${leastOf(minHeight)} !important;`;
    const sheet = new CSSStyleSheet();
    const others = [...document.adoptedStyleSheets];
    document.adoptedStyleSheets = [...others, sheet];
    const sizeWith = (width: string) => {
      sheet.replaceSync(
        `:root { width: ${width} !important; height: min-content !important; ${least} }`,
      );
      const { width: w, height } = root.getBoundingClientRect();
      return { width: Math.ceil(w), height: Math.ceil(height) };
    };
    const { width } = sizeWith("min-content");
    const shown = Math.min(800, Math.max(25, width));
    const { height } = sizeWith(`${shown}px`);
    document.adoptedStyleSheets = others;
    return { width: shown, height };
  };

  let last = "";
  const look = () => {
    const schemes = getComputedStyle(document.documentElement).colorScheme;
    const prefersDark = matchMedia("(prefers-color-scheme: dark)").matches;
    const isCanvasDark = schemes.includes("dark") && (prefersDark || !schemes.includes("light"));
    const word = { type: "size", ...measure(), isCanvasDark };
    const text = JSON.stringify(word);
    if (text !== last) tell(word);
    last = text;
  };
  let isDue = false;
  const lookSoon = () => {
    if (isDue) return;
    isDue = true;
    // A page that does not show yet has no frames.
    setTimeout(() => {
      isDue = false;
      look();
    }, 10);
  };
  addEventListener("DOMContentLoaded", () => {
    // Else a white one would have no edge on a white page.
    const edge = new CSSStyleSheet();
    edge.replaceSync(`:root::after { content: ""; position: fixed; inset: 0; z-index: 2147483647;
      border: 1px solid #8886; border-radius: ${radius}px; pointer-events: none; }`);
    document.adoptedStyleSheets.push(edge);
    look();
    new ResizeObserver(lookSoon).observe(document.body);
    const changes = { subtree: true, childList: true, attributes: true, characterData: true };
    new MutationObserver(lookSoon).observe(document.documentElement, changes);
  });
  // Pictures and styles that come late.
  addEventListener("load", lookSoon, true);
}
