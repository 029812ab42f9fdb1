// @vitest-environment happy-dom
import { expect, onTestFinished, test } from "vitest";
import { storeWriting } from "#shared/runtime/workspace/panes/writing-on.ts";
import { followStrayLetters } from "./use-stray-letters.ts";

test("a copy of this browser tab does not begin where the user was writing before the last reload", () => {
  sessionStorage.clear();
  storeWriting(null);
  expect(sessionStorage.length).toBe(1);
  onTestFinished(followStrayLetters());
  expect(sessionStorage.length).toBe(0);
});
