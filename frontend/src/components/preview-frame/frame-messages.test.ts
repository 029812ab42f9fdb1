// @vitest-environment happy-dom
import { expect, onTestFinished, test } from "vitest";
import { forwardPreviewKey } from "./frame-messages.ts";

test.each([
  [{ type: "tovane-preview-key", key: "Escape" }, "Escape"],
  [{ type: "tovane-preview-key", key: "F6", shiftKey: true }, "Shift+F6"],
  [{ type: "tovane-preview-escape" }, "Escape"],
  [{ type: "tovane-preview-key", key: "Enter" }, undefined],
  [{ type: "tovane-preview-page", key: "Escape" }, undefined],
])("%j from a document that has the keyboard presses %s in the page", (message, pressed) => {
  const keys: string[] = [];
  const note = ({ key, shiftKey }: KeyboardEvent) =>
    void keys.push(`${shiftKey ? "Shift+" : ""}${key}`);
  document.addEventListener("keydown", note);
  // Here no frame loads anything.
  const frame = document.createElement("button");
  document.body.append(frame);
  onTestFinished(() => {
    document.removeEventListener("keydown", note);
    frame.remove();
  });
  expect([forwardPreviewKey(message, frame), ...keys]).toEqual([false]);
  frame.focus();
  expect([forwardPreviewKey(message, frame), keys[0]]).toEqual([pressed !== undefined, pressed]);
});
