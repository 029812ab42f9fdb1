import { askForCaret } from "./ask-for-caret.ts";
import { findPageBoxes } from "./find-page-boxes.ts";
import { forwardInput } from "./forward-input.ts";
import { guardSecrets } from "./guard-secrets.ts";
import { keepTyped } from "./keep-typed.ts";
import { caretMessage, caretWish, PREVIEW_PAGE_GAP } from "./preview-messages.ts";
import { refuseDrops } from "./refuse-drops.ts";
import { relaxViewport } from "./relax-viewport.ts";
import { reportSize } from "./report-size.ts";
import { tellStored } from "./stored-entries.ts";
import { tellOfCaret } from "./tell-of-caret.ts";
import { tellOfRefusals } from "./tell-of-refusals.ts";

/**
 * The script that runs inside a previewed document and speaks with the page that shows it. Each part
 * gets there as its source text, so it can use only what it is handed.
 */
export function fileHostBridgeScript(): string {
  return `(() => {
    ${buildHelpers};
    const post = (message) => parent.postMessage(message, { targetOrigin: "*", includeUserActivation: true });
    (${relaxViewport})();
    (${refuseDrops})();
    (${tellOfRefusals})(post);
    (${tellStored})(post);
    (${guardSecrets})(post);
    (${keepTyped})(post);
    (${askForCaret})("${caretWish}");
    (${tellOfCaret})((hasCaret) => post({ type: "${caretMessage}", hasCaret }));
    (${forwardInput})(post, (${reportSize})(post, ${findPageBoxes}, ${PREVIEW_PAGE_GAP}));
  })()`;
}

/** Build tools wrap inner functions in a helper that keeps their names. */
const buildHelpers = "const __name = (named) => named";

const padlock = `<svg xmlns="http://www.w3.org/2000/svg" width="12" height="12" fill="none" stroke="#888" stroke-width="1.5"><rect x="2" y="5.5" width="8" height="5.5" rx="1" fill="#888"/><path d="M4 5.5v-2a2 2 0 0 1 4 0v2"/></svg>`;

/**
 * The pages of a document lie as sheets on the host's background. One that has no background of its
 * own takes that of the document, which its text was made for.
 */
const style = `
  [data-tovane-secret] {
    background-image: url("data:image/svg+xml,${encodeURIComponent(padlock)}") !important;
    background-position: right 8px center !important;
    background-repeat: no-repeat !important;
    background-size: 12px 12px !important;
    padding-right: 28px !important;
  }
  :root[data-tovane-multipage], :root[data-tovane-multipage] > body {
    background: transparent !important;
    color-scheme: none !important;
    overflow: hidden !important;
  }
  :root[data-tovane-measured], :root[data-tovane-measured] > body { height: fit-content }
  :where([data-tovane-page]) { background: var(--tovane-page-background, #fff) }
`;

/** What every previewed document carries. */
export const FILE_HOST_BRIDGE = `<style>${style}</style><script data-tovane-file-host-bridge>${fileHostBridgeScript()}</script>`;

export function injectFileHostBridge(html: string): string {
  // Behind the frames of an old page no script runs.
  const headEnd = /<frameset\b/i.test(html) ? html.search(/<\/head>/i) : -1;
  const bodyEnd = Array.from(html.matchAll(/<\/body>/gi)).at(-1)?.index ?? html.length;
  const place = headEnd < 0 ? bodyEnd : headEnd;
  // Reports of Windows often are in UTF-16, where each letter has a second byte.
  const isWide = html.includes("<\0");
  const bridge = isWide ? FILE_HOST_BRIDGE.replace(/./gs, "$&\0") : FILE_HOST_BRIDGE;
  return html.slice(0, place) + bridge + html.slice(place);
}
