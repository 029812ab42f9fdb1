import type {
  MessengerFocus,
  MessengerFrameNews,
  MessengerOpening,
} from "#shared/types/support-frame.ts";

// The functions of this folder arrive in the frame as their source text, so each uses only what it is handed.

type EntryFunction = ((...call: unknown[]) => void) & { q?: unknown[][] };

declare global {
  interface Window {
    /** The messenger's one entry: calls that come before its script wait in `q`. */
    Intercom?: EntryFunction;
  }
}

/** Build tools wrap inner functions in a helper that keeps their names. */
export const buildHelpers = "const __name = (named) => named";

export function frameScript(pageOrigins: string[]): string {
  return `(() => { ${buildHelpers}; (${runFrame})(${JSON.stringify(pageOrigins)}, ${watchMessenger}); })()`;
}

/** Has the messenger do what the page around the frame asks for. */
function runFrame(pageOrigins: string[], watch: typeof watchMessenger) {
  const hear = ({ data, origin, source }: MessageEvent<MessengerOpening | MessengerFocus>) => {
    if (source !== parent || !pageOrigins.includes(origin)) return;
    if (data?.type === "tovane-support-focus") {
      document.querySelector<HTMLElement>("#intercom-container textarea")?.focus();
      if (data.typed) document.execCommand("insertText", false, data.typed);
      return;
    }
    if (data?.type !== "tovane-support-open" || window.Intercom) return;
    const tell = (news: MessengerFrameNews) => parent.postMessage(news, origin);

    const queue: unknown[][] = [];
    window.Intercom = Object.assign((...call: unknown[]) => void queue.push(call), { q: queue });
    const script = document.createElement("script");
    script.async = true;
    script.src = `/widget/${encodeURIComponent(String(data.settings.app_id))}`;
    document.head.append(script);

    let isLeaving = false;
    window.Intercom("boot", data.settings);
    window.Intercom("onHide", () => isLeaving || tell({ type: "tovane-support-hidden" }));
    window.Intercom(...data.view);
    watch((rect) => tell({ type: "tovane-support-layout", ...rect }));
    addEventListener("pagehide", () => {
      isLeaving = true;
      window.Intercom?.("hide");
      window.Intercom?.("shutdown");
    });
  };
  addEventListener("message", hear);
}

interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Reports where the messenger shows, each time that this has changed. Nothing runs in between. */
function watchMessenger(report: (rect: Rect) => void) {
  let last = "";
  const measure = () => {
    const element = document.querySelector("#intercom-container > *");
    const { x, y, width, height } = element?.getBoundingClientRect() ?? new DOMRect();
    const rect = { x, y, width, height };
    if (width === 0 || height === 0 || JSON.stringify(rect) === last) return;
    last = JSON.stringify(rect);
    report(rect);
  };
  // All that the messenger draws comes by a change of the document. Only its place depends on the frame's size too.
  const changes = { childList: true, subtree: true, attributes: true };
  new MutationObserver(measure).observe(document.documentElement, changes);
  addEventListener("resize", measure);
}
