/** Opens a link; `activate` is false for one that should open in the background. */
type OpenLink = (url: string, options: { activate: boolean }) => void;

/**
 * Takes web links out of the browser's hands: followed, they would replace the program by a page.
 * Links that are clicked inside preview frames arrive as messages.
 */
export function installLinkInterception(open: OpenLink) {
  document.addEventListener("click", (event) => {
    const target = event.target instanceof Element ? event.target : null;
    const href = target?.closest("a[href]")?.getAttribute("href");
    if (event.defaultPrevented || !href || !/^https?:\/\//.test(href)) return;
    event.preventDefault();
    open(href, { activate: !event.metaKey && !event.ctrlKey });
  });
  // A link that opens in the background leaves the keyboard with whoever is typing.
  document.addEventListener("mousedown", (event) => {
    const link = event.target instanceof Element && event.target.closest("a[href]");
    if (link && (event.metaKey || event.ctrlKey)) event.preventDefault();
  });
  window.addEventListener("message", ({ data, source }) => {
    if (data?.type !== "tovane-preview-link" || typeof data.url !== "string") return;
    if (isEmbeddedFrame(source)) open(data.url, { activate: !data.meta });
  });
}

function isEmbeddedFrame(source: MessageEventSource | null): boolean {
  const frames = document.querySelectorAll("iframe");
  return source !== null && Array.from(frames).some((frame) => frame.contentWindow === source);
}
