// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import { installFrameFocusGuard } from "./frame-focus-guard.ts";

installFrameFocusGuard();

const bubbles = { bubbles: true };

test.each<[how: string, lead: (frame: HTMLElement) => void, isKeptOut: boolean]>([
  ["by itself", () => {}, true],
  ["by a press", (frame) => frame.dispatchEvent(new PointerEvent("pointerover", bubbles)), false],
  ["by Tab", () => document.dispatchEvent(new KeyboardEvent("keydown", { key: "Tab" })), false],
])("a frame that gets the keyboard %s from who is typing a secret", (_, lead, isKeptOut) => {
  vi.useFakeTimers();
  document.body.innerHTML = "<input data-secret><iframe srcdoc=''></iframe>";
  const [field, frame] = document.body.children as unknown as [HTMLElement, HTMLIFrameElement];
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
