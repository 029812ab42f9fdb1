/**
 * The markup of a page with nothing but a frame for a document of a closed file host. The host keeps the document from
 * loading anything of other sites, but not from going to one, with what it has read in the address. Only the page
 * around it can do that.
 */
export function closedPage(src: string, frameAttributes: string): string {
  const { host, href, protocol } = new URL(src, location.href);
  return `<!doctype html>
<meta http-equiv="Content-Security-Policy" content="frame-src ${protocol}//${host}">
<style>html, body, iframe { display: block; width: 100%; height: 100%; margin: 0; border: 0; overflow: hidden }</style>
<iframe src="${href.replaceAll("&", "&amp;")}" ${frameAttributes}></iframe>
<script>${relay}</script>`;
}

/** What document and program tell each other passes through the page between them. */
const relay = `addEventListener("message", ({ data, source }) => {
  if (source === parent) frames[0].postMessage(data, "*");
  if (source === frames[0]) parent.postMessage(data, { targetOrigin: "*", includeUserActivation: true });
})`;
