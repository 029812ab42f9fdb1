// @vitest-environment happy-dom
import { expect, onTestFinished, test, vi } from "vitest";
import { findFirstWords } from "#shared/runtime/ground/page/first-words.ts";
import { storeWriting } from "#shared/runtime/workspace/panes/writing-on.ts";
import { runtime } from "../../runtime.ts";
import { followStrayLetters } from "./use-stray-letters.ts";

test("a copy of this browser tab does not begin where the user was writing before the last reload", () => {
  sessionStorage.clear();
  storeWriting(null);
  expect(sessionStorage.length).toBe(1);
  onTestFinished(followStrayLetters());
  expect(sessionStorage.length).toBe(0);
});

test("a letter that comes before the message box waits for that, with its accent", () => {
  const isSignedIn = vi.spyOn(runtime.session, "isLoggedInAsUser", "get").mockReturnValue(true);
  onTestFinished(() => isSignedIn.mockRestore());
  onTestFinished(followStrayLetters());
  const button = document.body.appendChild(document.createElement("button"));
  button.focus();
  const press = (key: string) =>
    button.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
  press("Dead");
  expect(document.activeElement).toBe(button);
  press("ê");
  expect(document.activeElement).toBe(findFirstWords());
});
