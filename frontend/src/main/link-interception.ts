import type { SmartOpenOptions } from "#shared/runtime/workspace/panes/navigation/pane-navigation.ts";

/** Opens a link; `activate` is false for one that should open in the background. */
type OpenLink = (url: string, options: SmartOpenOptions) => void;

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
  let openedAt = Number.NEGATIVE_INFINITY;
  window.addEventListener("message", (event: ActivationMessage) => {
    const { data, timeStamp } = event;
    if (data?.type !== "tovane-preview-link" || typeof data.url !== "string") return;
    if (!isPressed(event) || timeStamp - openedAt < pressLastsMs) return;
    openedAt = timeStamp;
    // The document that has the link keeps its tab.
    open(data.url, { activate: !data.meta, keepPreview: true, isByPage: true });
  });
}

/** Says also what the sender knows of the user, if its page asks for that: `includeUserActivation`. */
type ActivationMessage = MessageEvent & { userActivation?: { isActive: boolean } | null };

/** So long a browser takes a press for the cause of what a page does. One press opens one link. */
const pressLastsMs = 5_000;

/** Whether the user has just pressed something in the embedded page that speaks. */
function isPressed({ source, userActivation }: ActivationMessage): boolean {
  const frames = Array.from(document.querySelectorAll("iframe"));
  const frame = frames.find(({ contentWindow }) => contentWindow === source);
  if (!source || !frame) return false;
  if ("userActivation" in MessageEvent.prototype) return userActivation?.isActive === true;
  // Other browsers know only of presses anywhere, and where the keyboard is.
  return navigator.userActivation?.isActive === true && document.activeElement === frame;
}
