import { closedPolicy } from "./closed-hosts.ts";

/**
 * The markup of a page with nothing but a frame for a document of a closed file host. The host keeps the document from
 * loading anything of other sites, but not from going to one, with what it has read in the address. Only the page
 * around it can do that.
 */
export function closedPage(src: string, frameAttributes: string): string {
  const { host, href, protocol } = new URL(src, location.href);
  return pageAround(
    `frame-src ${protocol}//${host}`,
    `src="${href.replaceAll("&", "&amp;")}" ${frameAttributes}`,
  );
}

/** The same for the text of a document, which has all that lies beside `url`, and no policy of its own. */
export function closedText(html: string, url: string | null, frameAttributes: string): string {
  const policy = closedPolicy.replaceAll("'self'", url ? new URL(url).origin : "");
  return pageAround(
    policy,
    `srcdoc="${html.replaceAll("&", "&amp;").replaceAll('"', "&quot;")}" ${frameAttributes}`,
  );
}

function pageAround(policy: string, frameAttributes: string): string {
  return `<!doctype html>
<meta http-equiv="Content-Security-Policy" content="${policy}">
<style>html, body, iframe { display: block; width: 100%; height: 100%; margin: 0; border: 0; overflow: hidden }</style>
<iframe ${frameAttributes}></iframe>
<script>${relay}</script>`;
}

/**
 * What document and program tell each other passes through the page between them. To the browser that is one with the
 * program, and pressed whenever anything is there: whether the user has followed a link, only the document's message says.
 */
const relay = `addEventListener("message", ({ data, source, userActivation }) => {
  if (source === parent) frames[0].postMessage(data, "*");
  if (source !== frames[0]) return;
  const isUnpressed = "userActivation" in MessageEvent.prototype && !userActivation?.isActive;
  if (data?.type === "tovane-preview-link" && isUnpressed) return;
  parent.postMessage(data, { targetOrigin: "*", includeUserActivation: true });
})`;
