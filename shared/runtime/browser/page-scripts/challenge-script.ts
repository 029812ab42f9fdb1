import { pageScript } from "./page-script.ts";

export type ChallengeState = "detected" | "solved" | "gone";

/** Has a page tell whether it wants to know that a person sits there. */
export function buildChallengeObserverScript(): string {
  return pageScript(`(${watchChallenges})()`);
}

function watchChallenges() {
  if (window.top !== window) return;
  const lookEveryMs = 1000;
  const leastSize = 20;
  /** Some widgets have the field of another service too, for sites that came from there. So the first counts. */
  const kinds = [
    ["[name=h-captcha-response]", "hcaptcha"],
    ["[name=cf-turnstile-response]", "turnstile"],
    ["[name=g-recaptcha-response]", "recaptcha"],
  ] as const;
  const { sendTabMessage } = globalThis as unknown as {
    sendTabMessage(type: string, payload: object): void;
  };
  let fields: HTMLInputElement[] = [];
  let timer: ReturnType<typeof setInterval> | undefined;
  let kind: string | undefined;
  let told = "";

  /** Nobody sees the field itself, but the frame beside it, which one of the services hides from scripts. */
  const isSeen = ({ parentElement: widget }: Element) => {
    const frame =
      widget?.querySelector(":scope > iframe, :scope > div > iframe") ??
      (widget?.childElementCount === 1 ? widget : null);
    if (!frame?.checkVisibility({ visibilityProperty: true, opacityProperty: true })) return false;
    const { width, height } = frame.getBoundingClientRect();
    return Math.min(width, height) >= leastSize;
  };
  const look = () => {
    if (document.hidden) return;
    fields = fields.filter(({ isConnected }) => isConnected);
    if (fields.length === 0) {
      clearInterval(timer);
      timer = undefined;
    }
    const seen = fields.filter(isSeen);
    const shown = seen.find(({ value }) => !value) ?? seen[0];
    if (!shown && !kind) return;
    const state: ChallengeState = !shown ? "gone" : shown.value ? "solved" : "detected";
    if (shown) kind = kinds.find(([field]) => shown.parentElement?.querySelector(field))?.[1];
    // To the client, another address is another page.
    const text = [state, kind, location.href].join(" ");
    if (told !== text) sendTabMessage("challenge", { state, kind });
    told = text;
    if (!shown) kind = undefined;
  };
  const find = () => {
    // That badge only says that the page watches.
    const all = document.querySelectorAll<HTMLInputElement>(kinds.map(([field]) => field).join());
    fields = Array.from(all).filter((field) => !field.closest(".grecaptcha-badge"));
    // Some solve themselves before the first look.
    if (fields.length > 0) timer ??= setInterval(look, lookEveryMs);
  };

  // Each comes with a frame. To watch the page's elements would slow down those that change many.
  new PerformanceObserver((list) => {
    const loads = list.getEntries() as PerformanceResourceTiming[];
    if (loads.some(({ initiatorType }) => initiatorType === "iframe")) find();
  }).observe({ type: "resource" });
  addEventListener("pageshow", () => {
    told = "";
  });
}
