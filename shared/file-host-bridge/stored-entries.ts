import type { PostToHost, PreviewHostMessage } from "./preview-messages.ts";

/** What a document has stored stays at its address. A host that gives it another one asks for that first. */
export function tellStored(post: PostToHost) {
  addEventListener("message", ({ data, source }: MessageEvent<PreviewHostMessage | null>) => {
    if (source !== parent || data?.type !== "tovane-preview-stored") return;
    post({ type: "tovane-preview-stored", stored: JSON.stringify(localStorage) });
  });
}

/** The address of a document that is to begin with what waits in the name of its frame. */
export function withStored(src: string): string {
  return `${src}&stored=1`;
}

/** What comes from there first, since the document's own scripts may write as soon as they run. */
export const storingPage = `<!doctype html><script>(${store})()</script>`;

/** Nothing is written over. A frame that comes back has taken it already, and the user may have removed some since. */
function store() {
  const { href, search } = location;
  try {
    const stored = JSON.parse(window.name);
    const isTaken = sessionStorage.getItem("tovane-stored") === search;
    for (const key of isTaken ? [] : Object.keys(stored)) {
      if (localStorage.getItem(key) === null) localStorage.setItem(key, stored[key]);
    }
    sessionStorage.setItem("tovane-stored", search);
  } catch {
    // Some browsers store nothing in frames.
  }
  window.name = "";
  location.replace(href.replace("&stored=1", ""));
}
