import type { MouseEvent } from "react";
import { expect, test } from "vitest";
import { isPressedByKey } from "./pressed-by-key.ts";

// As Chromium reports them, but for the browser that names no device.
test.each([
  ["a key", { detail: 0, isTrusted: true, sourceCapabilities: null }, true],
  ["a screen reader", { detail: 1, isTrusted: true, sourceCapabilities: null }, true],
  ["a mouse", { detail: 1, isTrusted: true, sourceCapabilities: {} }, false],
  ["a mouse in another browser", { detail: 1, isTrusted: true }, false],
  ["the program, for a mouse", { detail: 1, isTrusted: false, sourceCapabilities: null }, false],
])("whether a press by %s is one by key", (_name, click, isByKey) => {
  expect(isPressedByKey({ ...click, nativeEvent: click } as unknown as MouseEvent)).toBe(isByKey);
});
