import {
  BOOT_CRASH_ATTRIBUTE,
  type ErrorScreenModel,
  errorScreenCopyButtonHtml,
  errorScreenCopyText,
  errorScreenHtml,
  errorScreenModel,
} from "#shared/error-screen/error-screen.ts";
import { errorScreenStyle } from "#shared/error-screen/error-screen-style.ts";
import { paletteDeclarations, THEME_PALETTES } from "#shared/theme/palettes.ts";
import { toPageUrl } from "#shared/url/scheme-url.ts";
import { addressForLog } from "./shell-page-url.ts";

// No module of the page has run when these show, so the shell builds all of them.

const couldNotStart = (message: string): ErrorScreenModel => ({
  ...errorScreenModel({ message }),
  title: "Tovane could not start",
});

const LOCAL_BOOT_ERROR_MODEL = couldNotStart(
  "The local app files did not finish loading after the network recovered.",
);

/** Paints the error screen over a page that has loaded and drawn nothing. */
export function localBootErrorScript(): string {
  return paintingScript(LOCAL_BOOT_ERROR_MODEL, null);
}

/** The page's own did not load either; any document in its place has the bridge. */
const windowButtons = [
  ["minimize", "Minimize window", "–"],
  ["toggleMaximize", "Maximize window", "□"],
  ["close", "Close window", "✕"],
]
  .map(
    ([call, label, sign]) =>
      `<button aria-label="${label}" onclick="tovane.window.${call}()">${sign}</button>`,
  )
  .join("");

/** A document to show in the place of a page that does not load; its "Retry" leads back there. */
export function loadErrorDocumentUrl(pageUrl: string, isServedByStranger: boolean): string {
  const address = addressForLog(pageUrl);
  const model = couldNotStart(
    isServedByStranger
      ? `Another program answers at ${address}, where its own service should be.`
      : `Its page did not load from ${address}.`,
  );
  const html = `<!doctype html><meta charset="utf-8"><style>
:root { ${paletteDeclarations(THEME_PALETTES.dark)} --radius-md: 6px; }
* { box-sizing: border-box; margin: 0; }
body { background: var(--bg-deep); font-family: system-ui, sans-serif; app-region: drag; }
button { cursor: pointer; app-region: no-drag; }
nav { position: fixed; top: 0; right: 0; z-index: 1; }
nav button { width: 40px; height: 40px; border: 0; color: var(--text-muted); background: none; font-size: 14px; }
nav button:hover { color: var(--text-primary); }
${errorScreenStyle}
.error-screen { justify-content: center; }
</style><body><nav>${windowButtons}</nav><script>${paintingScript(model, toPageUrl(pageUrl))}</script>`;
  return `data:text/html,${encodeURIComponent(html)}`;
}

function paintingScript(model: ErrorScreenModel, retryUrl: string | null): string {
  const screen: Screen = {
    crashAttribute: BOOT_CRASH_ATTRIBUTE,
    html: errorScreenHtml(model),
    copyText: errorScreenCopyText(model),
    copyHtml: errorScreenCopyButtonHtml(model, false),
    copiedHtml: errorScreenCopyButtonHtml(model, true),
    retryUrl,
  };
  return `(${paint})(${JSON.stringify(screen).replaceAll("<", "\\u003c")})`;
}

interface Screen {
  crashAttribute: string;
  html: string;
  copyText: string;
  copyHtml: string;
  copiedHtml: string;
  /** The page's own address unless given. */
  retryUrl: string | null;
}

/** Runs in the page from its source text, and so uses nothing around it. */
function paint(screen: Screen) {
  const overlay =
    document.getElementById("boot-overlay") ??
    document.body.appendChild(Object.assign(document.createElement("div"), { id: "boot-overlay" }));
  overlay.removeAttribute("data-dismissed");
  overlay.removeAttribute("aria-hidden");
  overlay.setAttribute(screen.crashAttribute, "");
  overlay.innerHTML = screen.html;

  overlay.querySelector("[data-error-retry]")?.addEventListener("click", () => {
    // A plain reload would be served the same stale modules.
    const url = new URL(screen.retryUrl ?? location.href);
    url.searchParams.set("boot", String(Date.now()));
    location.replace(url);
  });
  const copyButton = overlay.querySelector("[data-error-copy]") as HTMLElement;
  copyButton.addEventListener("click", () => {
    // A document of ours has no address, and so no clipboard of its own.
    const copy = (event: ClipboardEvent) => {
      event.clipboardData?.setData("text/plain", screen.copyText);
      event.preventDefault();
    };
    document.addEventListener("copy", copy, { once: true });
    document.execCommand("copy");
    copyButton.innerHTML = screen.copiedHtml;
    setTimeout(() => {
      copyButton.innerHTML = screen.copyHtml;
    }, 2000);
  });
}
