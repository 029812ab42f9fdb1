import { buildPrintDocument, printEndedMessage, readThemeVariables } from "./print-document.ts";

/** Opens the browser's print dialog for some HTML. */
export function printHtmlInHiddenFrame(html: string, baseUrl?: string | null) {
  if (!html) return;
  const frame = document.createElement("iframe");
  // The HTML can be anybody's. In the page's own origin its scripts could read the tokens.
  frame.setAttribute("sandbox", "allow-scripts allow-modals");
  frame.style.cssText =
    "position: fixed; left: -99999px; top: 0; width: 1024px; height: 768px; border: 0; opacity: 0";

  const onMessage = ({ source, data }: MessageEvent) => {
    if (source !== frame.contentWindow || data !== printEndedMessage) return;
    window.removeEventListener("message", onMessage);
    frame.remove();
  };
  window.addEventListener("message", onMessage);
  frame.srcdoc = buildPrintDocument(html, readThemeVariables(), { autoPrint: true, baseUrl });
  document.body.append(frame);
}
