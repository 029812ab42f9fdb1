import { closedText } from "../../../file-host-bridge/closed-page.ts";
import type { PrintedSite } from "../../../types/shell-dialogs.ts";
import { buildPrintDocument, printEndedMessage, readThemeVariables } from "./print-document.ts";

/** Opens the browser's print dialog for some HTML. */
export function printHtmlInHiddenFrame(html: string, { url, isClosed }: Partial<PrintedSite> = {}) {
  if (!html) return;
  const frame = document.createElement("iframe");
  frame.style.cssText =
    "position: fixed; left: -99999px; top: 0; width: 1024px; height: 768px; border: 0; opacity: 0";

  const onMessage = ({ source, data }: MessageEvent) => {
    if (source !== frame.contentWindow || data !== printEndedMessage) return;
    window.removeEventListener("message", onMessage);
    frame.remove();
  };
  window.addEventListener("message", onMessage);
  const printed = buildPrintDocument(html, readThemeVariables(), { autoPrint: true, baseUrl: url });
  // The HTML can be anybody's. In the page's own origin its scripts could read the tokens.
  const sandbox = "allow-scripts allow-modals";
  if (isClosed) frame.srcdoc = closedText(printed, url ?? null, `sandbox="${sandbox}"`);
  else {
    frame.setAttribute("sandbox", sandbox);
    frame.srcdoc = printed;
  }
  document.body.append(frame);
}
