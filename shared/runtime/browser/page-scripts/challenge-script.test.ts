// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { buildChallengeObserverScript } from "./challenge-script.ts";

const told = vi.fn();
let noteLoad: (list: unknown) => void;

class Loads {
  constructor(listener: typeof noteLoad) {
    noteLoad = listener;
  }
  observe() {}
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("sendTabMessage", (_: string, { state, kind }: Record<string, string>) =>
    told(`${kind} ${state}`),
  );
  vi.stubGlobal("PerformanceObserver", Loads);
  // Nothing is laid out here: a box is as large as its attributes say.
  HTMLElement.prototype.checkVisibility = () => true;
  HTMLElement.prototype.getBoundingClientRect = function () {
    const [width, height] = ["width", "height"].map((side) => Number(this.getAttribute(side)));
    return new DOMRect(0, 0, width, height);
  };
  new Function(buildChallengeObserverScript())();
});
afterEach(() => {
  document.body.innerHTML = "";
  vi.runOnlyPendingTimers();
  Reflect.deleteProperty(HTMLElement.prototype, "checkVisibility");
  Reflect.deleteProperty(HTMLElement.prototype, "getBoundingClientRect");
  vi.useRealTimers();
  vi.unstubAllGlobals();
  told.mockClear();
});

function show(markup: string) {
  document.body.innerHTML = markup;
  noteLoad({ getEntries: () => [{ initiatorType: "img" }, { initiatorType: "iframe" }] });
  vi.advanceTimersByTime(1000);
}

const frame = '<iframe srcdoc="" width="302" height="76"></iframe>';
const field = (name: string) => `<textarea name="${name}-response"></textarea>`;

test.each([
  [`<div>${frame}${field("g-recaptcha")}${field("h-captcha")}</div>`, "hcaptcha"],
  [`<div><div>${frame}</div>${field("g-recaptcha")}</div>`, "recaptcha"],
  [
    '<div width="300" height="65"><input type="hidden" name="cf-turnstile-response"></div>',
    "turnstile",
  ],
])("%s asks for a person", (markup, kind) => {
  show(markup);
  expect(told.mock.calls).toEqual([[`${kind} detected`]]);
});

test.each([
  `<div class="grecaptcha-badge"><div>${frame}</div>${field("g-recaptcha")}</div>`,
  `<div><iframe srcdoc="" width="0" height="0"></iframe>${field("h-captcha")}</div>`,
  '<form width="500" height="300"><input type="hidden" name="g-recaptcha-response"><input name="mail"></form>',
  `<div>${frame}<textarea name="answer"></textarea></div>`,
])("%s asks for nothing", (markup) => {
  show(markup);
  expect(told).not.toHaveBeenCalled();
});

test("an answer solves it until it expires, and without the widget it is gone", () => {
  show(`<div>${frame}${field("h-captcha")}</div>`);
  const answer = document.querySelector("textarea") as HTMLTextAreaElement;
  for (const value of ["A person", "A person", ""]) {
    answer.value = value;
    vi.advanceTimersByTime(1000);
  }
  document.body.innerHTML = "";
  vi.advanceTimersByTime(1000);
  expect(told.mock.calls.flat()).toEqual([
    "hcaptcha detected",
    "hcaptcha solved",
    "hcaptcha detected",
    "hcaptcha gone",
  ]);
  expect(vi.getTimerCount()).toBe(0);
});
