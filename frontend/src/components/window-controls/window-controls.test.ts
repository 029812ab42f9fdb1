// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest";
import { bindWindowControls } from "./bind-window-controls.ts";
import { injectWindowControlsStyle, renderWindowControls } from "./window-controls.ts";

/**
 * Each binding assigns both setters below by handing its listeners to the host, so a test must
 * call bindWindowControls before it can announce a change of the window.
 */
let calls: string[];
let setFullScreen: (isFullScreen: boolean) => void;
let setMaximized: (isMaximized: boolean) => void;
let isSubscribed: boolean;
let container: HTMLElement;
/**
 * It stands in for the window: presses land in calls, in order, and the listeners go to the test.
 * It has no minimize, which the second test relies on, and only the full-screen subscription
 * records that it was ended.
 */
const host = {
  close: () => calls.push("close"),
  toggleFullScreen: () => calls.push("toggleFullScreen"),
  toggleMaximize: () => calls.push("toggleMaximize"),
  onMaximizedChange: (listener: typeof setMaximized) => {
    setMaximized = listener;
    return () => {};
  },
  onFullScreenChange: (listener: typeof setFullScreen) => {
    setFullScreen = listener;
    isSubscribed = true;
    return () => {
      isSubscribed = false;
    };
  },
};

beforeEach(() => {
  calls = [];
  container = document.createElement("div");
  // The markup is the Linux one even in the macOS case. There the label starts as "Maximize
  // window", so "Enter full screen" can come only from the binding.
  container.innerHTML = renderWindowControls({ idPrefix: "wc-", variant: "linux" });
  document.body.replaceChildren(container);
});

const maximize = () => document.getElementById("wc-maximize") as HTMLElement;
const maximizeLabel = () => maximize().getAttribute("aria-label");

// Each list holds the calls of two clicks, the first while maximised and the second in full
// screen. On macOS both toggle full screen; elsewhere the first toggles the maximised state, and
// full screen then takes precedence.
test.each([
  ["macOS", true, "Enter full screen", ["toggleFullScreen", "toggleFullScreen"]],
  ["other systems", false, "Maximize window", ["toggleMaximize", "toggleFullScreen"]],
])("maximises as %s does", (_, isMac, label, expected) => {
  bindWindowControls(container, host, isMac);
  expect(maximizeLabel()).toBe(label);
  setMaximized(true);
  expect(maximizeLabel()).toBe(isMac ? label : "Restore window");
  maximize().click();
  setFullScreen(true);
  expect(maximizeLabel()).toBe("Exit full screen");
  // An SVG element has no click(), so the event is sent by hand. It must bubble to count as a
  // press of the button around the glyph.
  maximize()
    .querySelector("svg")
    ?.dispatchEvent(new MouseEvent("click", { bubbles: true }));
  expect(calls).toEqual(expected);
});

test("skips what the window lacks, ignores clicks beside the buttons and can be undone", () => {
  const unbind = bindWindowControls(container, host, false);
  document.getElementById("wc-minimize")?.click();
  // This is the box around the buttons, inside the bound container but in none of them.
  document.querySelector<HTMLElement>(".tv-window-controls--linux")?.click();
  expect(calls).toEqual([]);

  unbind();
  document.getElementById("wc-close")?.click();
  expect(calls).toEqual([]);
  expect(isSubscribed).toBe(false);
  // A host without methods or subscriptions must allow both the binding and its undoing.
  expect(() => bindWindowControls(container, {}, false)()).not.toThrow();
});

test("adds its style once a document", () => {
  injectWindowControlsStyle(document);
  injectWindowControlsStyle(document);
  expect(document.querySelectorAll("#window-controls-shared-style")).toHaveLength(1);
});
