/*
 * Checks how a pointer in a box becomes a pixel of the screen drawn there, and how a key press
 * becomes key names or counts as a paste.
 */
import { expect, test } from "vitest";
import { isPasteKey, keysOf, pointOnScreen } from "./screen-input.ts";

const screen = { width: 1280, height: 800 };

// In the 1000 by 400 box the scale is 0.5, so the picture is 640 wide with bars of 180 on both
// sides: 180 is pixel 0, and 100 lies beside it.
test.each([
  { place: "a wide, low box", box: { width: 1000, height: 400 }, at: [180, 0], point: [0, 0] },
  { place: "its bars", box: { width: 1000, height: 400 }, at: [100, 200], point: null },
  { place: "a narrow box", box: { width: 320, height: 900 }, at: [160, 450], point: [640, 400] },
  {
    place: "the last pixel",
    box: { width: 640, height: 400 },
    at: [639.9, 399.9],
    point: [1279, 799],
  },
])("a pointer in $place meets what is drawn there", ({ box, at: [x = 0, y = 0], point }) => {
  const event = { clientX: x + 10, clientY: y + 20 };
  const found = pointOnScreen(event, { left: 10, top: 20, ...box }, screen);
  expect(found.isOnPicture ? [found.x, found.y] : null).toEqual(point);
});

const getModifierState = () => false;
const none = {
  code: "",
  metaKey: false,
  ctrlKey: false,
  altKey: false,
  shiftKey: false,
  getModifierState,
};

// Shift pressed by itself is both modifier and key but is named once. The Cyrillic letters give
// way to the key's code only while Control is held.
test.each([
  [{ ...none, key: "A", ctrlKey: true, shiftKey: true }, ["control", "shift", "A"], false],
  [{ ...none, key: "Enter", metaKey: true }, ["meta", "enter"], false],
  [{ ...none, key: "Shift", shiftKey: true }, ["shift"], false],
  [{ ...none, key: "v", ctrlKey: true }, ["control", "v"], true],
  [{ ...none, key: "Insert", shiftKey: true }, ["shift", "insert"], true],
  [{ ...none, key: "с", code: "KeyC", ctrlKey: true }, ["control", "c"], false],
  [{ ...none, key: "м", code: "KeyV", ctrlKey: true }, ["control", "v"], true],
  [{ ...none, key: "м", code: "KeyV" }, ["м"], false],
])("the keys of %o are %o", (press, keys, isPaste) => {
  expect([keysOf(press), isPasteKey(press)]).toEqual([keys, isPaste]);
});

test("a sign that Option types on a Mac is no command", () => {
  const press = { ...none, key: "@", code: "KeyL", altKey: true };
  expect([keysOf(press, true), keysOf(press, false)]).toEqual([["@"], ["alt", "@"]]);
});
