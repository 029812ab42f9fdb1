// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { passFocusOn, returnFocusTo, takeKeyboard } from "./focus.ts";

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML = "<button>Opener</button><input>";
});

afterEach(() => {
  document.body.replaceChildren();
  vi.useRealTimers();
});

const elements = () => [...document.body.children] as HTMLElement[];

function goOnByTab() {
  window.dispatchEvent(new KeyboardEvent("keydown", { key: "Tab" }));
  elements()[0]?.focus();
}

test.each([
  ["holds it against the opener, which takes it back", () => elements()[0]?.focus(), "INPUT"],
  ["leaves it to a user who has gone with Escape", () => elements()[1]?.blur(), "BODY"],
  ["leaves it to a user who has gone on by Tab", goOnByTab, "BUTTON"],
])("has the keyboard before the next frame, and %s", (_, happen, holder) => {
  takeKeyboard(() => elements()[1]?.focus());
  expect(document.activeElement?.tagName).toBe("INPUT");

  happen();
  vi.advanceTimersToNextFrame();
  expect(document.activeElement?.tagName).toBe(holder);
});

test("a field that a dialog below has focused and selected anew keeps its caret", () => {
  const [opener, field] = elements() as [HTMLElement, HTMLInputElement];
  field.value = "typed";
  field.focus();
  field.setSelectionRange(5, 5);
  takeKeyboard(() => {
    opener.focus();
    field.focus();
    field.select();
  });
  expect([field.selectionStart, field.selectionEnd]).toEqual([5, 5]);
});

test("neighbors that are all gone don't pass the keyboard round for ever", () => {
  const [one, other] = elements() as [HTMLElement, HTMLElement];
  passFocusOn(one, () => returnFocusTo({ element: other, caret: null }));
  passFocusOn(other, () => returnFocusTo({ element: one, caret: null }));
  document.body.replaceChildren();
  returnFocusTo({ element: one, caret: null });
  document.body.append(other);
  returnFocusTo({ element: one, caret: null });
  expect(document.activeElement).toBe(other);
});
