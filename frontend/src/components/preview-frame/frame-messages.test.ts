// @vitest-environment happy-dom
import { expect, onTestFinished, test } from "vitest";
import { forwardPreviewKey } from "./frame-messages.ts";

test.each([
  [{ type: "tovane-preview-key", key: "Escape" }, "Escape"],
  [{ type: "tovane-preview-key", key: "F6", shiftKey: true }, "Shift+F6"],
  [{ type: "tovane-preview-escape" }, "Escape"],
  [{ type: "tovane-preview-key", key: "Enter" }, undefined],
  [{ type: "tovane-preview-page", key: "Escape" }, undefined],
])("%j from a document presses %s in the page", (message, pressed) => {
  const keys: string[] = [];
  const note = ({ key, shiftKey }: KeyboardEvent) =>
    void keys.push(`${shiftKey ? "Shift+" : ""}${key}`);
  document.addEventListener("keydown", note);
  onTestFinished(() => document.removeEventListener("keydown", note));
  expect([forwardPreviewKey(message), keys[0]]).toEqual([pressed !== undefined, pressed]);
});
