// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import { installFrameFocusGuard } from "./frame-focus-guard.ts";

// Installed once for all rows, since its listeners stay on the document and the window. What it
// remembers passes from row to row too: a Tab could still count in the next one, so that row is
// the last.
installFrameFocusGuard();

const bubbles = { bubbles: true };

const secret = "<input data-secret>";
const shell = "<div data-own-keys='shell'><textarea></textarea></div>";

test.each<[how: string, from: string, lead: (frame: HTMLElement) => void, isKeptOut: boolean]>([
  ["by itself", secret, () => {}, true],
  // It may ask for a password.
  ["by itself", shell, () => {}, true],
  ["by itself", "<textarea></textarea>", () => {}, false],
  [
    "by a press",
    secret,
    (frame) => frame.dispatchEvent(new PointerEvent("pointerover", bubbles)),
    false,
  ],
  [
    "by Tab",
    secret,
    () => document.dispatchEvent(new KeyboardEvent("keydown", { key: "Tab" })),
    false,
  ],
])("a frame that gets the keyboard %s from %s", (_, from, lead, isKeptOut) => {
  // The guard makes the frame inert in one timeout and returns the focus in a second one set
  // within it. Running all timers covers both.
  vi.useFakeTimers();
  document.body.innerHTML = `${from}<iframe srcdoc=''></iframe>`;
  const field = document.querySelector("input, textarea") as HTMLElement;
  const frame = document.querySelector("iframe") as HTMLIFrameElement;
  field.focus();
  lead(frame);
  field.blur();
  const active = vi.spyOn(document, "activeElement", "get").mockReturnValue(frame);
  onTestFinished(() => void vi.useRealTimers());
  window.dispatchEvent(new Event("blur"));
  active.mockRestore();
  vi.runAllTimers();
  expect([document.activeElement === field, frame.inert === true]).toEqual([isKeptOut, isKeptOut]);
});
