/*
 * Drives the selection through clicks on a fixed list, where each step builds on the selection and
 * anchor left by the one before.
 */
import { expect, test } from "vitest";
import { SelectionModel } from "./selection-model.ts";

const none = { shiftKey: false, metaKey: false, ctrlKey: false };
const shift = { ...none, shiftKey: true };
const ctrl = { ...none, ctrlKey: true };

test("selects rows by clicks", () => {
  const selection = new SelectionModel(() => ["a", "b", "c", "d", "e"]);
  const click = (id: string, modifiers = none) => {
    selection.handleClick(id, modifiers);
    return selection.selectedIdsArray.join("");
  };
  expect(click("d", shift)).toBe("d");
  expect(click("b", shift)).toBe("bcd");
  // The anchor is still "d", since selecting a range does not move it.
  expect(click("e", shift)).toBe("de");
  expect(click("a", ctrl)).toBe("dea");
  // The Control click moved the anchor to "a", so a to b is added behind "de".
  expect(click("b", { ...shift, metaKey: true })).toBe("deab");
  expect(click("e", ctrl)).toBe("dab");
  expect([selection.isPrevSelected("e"), selection.isNextSelected("e")]).toEqual([true, false]);
  expect(click("gone", shift)).toBe("gone");
  expect(click("c")).toBe("c");
  selection.clear();
  expect(click("b", shift)).toBe("b");
});

test("starts a range from the first selected row when there is no anchor", () => {
  const selection = new SelectionModel(() => ["a", "b", "c"]);
  selection.selectMultiple(["a", "b"]);
  // With the anchor left at "b", the range would be only "bc".
  selection.rangeAnchorId = null;
  selection.selectRange("c", "replace");
  expect(selection.selectedIdsArray).toEqual(["a", "b", "c"]);
});
