import { THEME_PALETTES, THEME_TOKEN_VARIABLES } from "../../../theme/palettes.ts";

export type ThemeVariables = Readonly<Record<string, string>>;

/** What a document that prints itself tells its parent when the dialog has closed. */
export const printEndedMessage = "tovane-print-ended";

const variableNames = [
  ...THEME_TOKEN_VARIABLES,
  ...["--radius-sm", "--radius-md", "--radius-lg", "--radius-xl"],
  ...["--shadow-sm", "--shadow-md", "--font-mono"],
];

const baseStyles = `
*, *::before, *::after { box-sizing: border-box; }
body {
  margin: 0;
  padding: 16px;
  background: var(--bg-main);
  color: var(--text-primary);
  font: 14px/1.5 Inter, system-ui, -apple-system, sans-serif;
  -webkit-font-smoothing: antialiased;
}
img { max-width: 100%; height: auto; }`;

const printStyles = `
@media print {
  html, body { margin: 0 !important; padding: 0 !important; background: white !important; }
}
* { -webkit-print-color-adjust: exact; print-color-adjust: exact; }`;

/** A document that lays out its own paper. All others get the browser's margins. */
const pageRule = /@page\b/i;

/** Otherwise a browser writes date, title and address into the margins of what it prints. */
const emptyMargins = '@page { @top-left { content: ""; } @bottom-left { content: ""; } }';

/** Charts grow to their size after the page has loaded. */
const drawingMs = 2000;

// A browser gives no animation frames to an unseen frame of another origin, so a timer does.
const printScript = `<script>
requestAnimationFrame = (draw) => setTimeout(() => draw(performance.now()), 16);
cancelAnimationFrame = clearTimeout;
addEventListener("afterprint", () => parent.postMessage("${printEndedMessage}", "*"));
addEventListener("load", () => setTimeout(() => { focus(); print(); }, ${drawingMs}));
</script>`;

/** The measures of the page, and the light colours whatever it shows: paper is white. */
export function readThemeVariables(): ThemeVariables {
  const style = getComputedStyle(document.documentElement);
  const shown = variableNames.map((name) => [name, style.getPropertyValue(name).trim()]);
  return { ...Object.fromEntries(shown), ...THEME_PALETTES.light };
}

/** A browser writes where it has saved a page from before all else, and XHTML begins with an instruction. */
const wholeStart = /^(?:\s|<!--(?:(?!-->)[\s\S])*-->|<\?[^>]*>)*<(?:!doctype|html)/i;

interface PrintDocumentOptions {
  autoPrint?: boolean;
  /** Where the document finds what lies beside it, when it is printed elsewhere. */
  baseUrl?: string | null;
}

/** Makes a page that needs nothing else of a fragment, or of a whole document. */
export function buildPrintDocument(
  html: string,
  variables: ThemeVariables,
  { autoPrint = false, baseUrl }: PrintDocumentOptions = {},
): string {
  const isWhole = wholeStart.test(html);
  const declarations = variableNames
    .filter((name) => variables[name])
    .map((name) => `${name}: ${variables[name]};`);
  const root = `:root { ${declarations.join(" ")} }`;
  const margins = pageRule.test(html) ? "@page { margin: 0; }" : emptyMargins;
  const script = autoPrint ? printScript : "";
  const isBased = !baseUrl || /<base\b/i.test(html);
  const base = !isBased ? `<base href="${baseUrl.replaceAll("&", "&amp;")}">` : "";
  const head = `${base}<style>${root}${isWhole ? "" : baseStyles}${printStyles}${margins}</style>${script}`;
  if (!isWhole) {
    return `<!DOCTYPE html><html><head><meta charset="utf-8">${head}</head><body>${html}</body></html>`;
  }
  const headTag = /<head[^>]*>/i;
  // A document without a head keeps its looks, and has to be printed all the same.
  return headTag.test(html) ? html.replace(headTag, (tag) => tag + head) : html + script;
}
