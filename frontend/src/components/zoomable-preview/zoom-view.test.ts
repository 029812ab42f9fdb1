/*
 * Checks the arithmetic of the zoom without a DOM. The first table applies one gesture to a view
 * and compares the whole result, limits included. The second feeds raw messages to frameGesture,
 * with the identity as its mapping of points, and expects null for malformed ones.
 */
import { expect, test } from "vitest";
import { applyGesture, frameGesture, type Gesture, unzoomed, type ZoomView } from "./zoom-view.ts";

const size = { width: 400, height: 200 };
/**
 * Toggling at (100, -50) from the unzoomed view gives tx = 100 - 100 * 2 = -100 and ty = -50 + 50
 * * 2 = 50. At scale 2 this box allows offsets up to 200 and 100.
 */
const doubled = { scale: 2, tx: -100, ty: 50 };

test.each<[string, ZoomView, Gesture, ZoomView]>([
  ["keeps the point in place", unzoomed, { type: "toggle", at: { x: 100, y: -50 } }, doubled],
  ["ends at the start", doubled, { type: "zoom", factor: 0.1, at: { x: 9, y: 9 } }, unzoomed],
  ["stops at eight times", doubled, { type: "zoom", factor: 9 }, { scale: 8, tx: -400, ty: 200 }],
  [
    "covers its box",
    doubled,
    { type: "pan", by: { x: -999, y: 999 } },
    { scale: 2, tx: -200, ty: 100 },
  ],
  ["stays while unzoomed", unzoomed, { type: "pan", by: { x: 5, y: 5 } }, unzoomed],
])("%s", (_, before, gesture, after) => {
  expect(applyGesture(before, gesture, size)).toEqual(after);
});

test.each([
  [
    { type: "tovane-preview-zoom", clientX: 1, clientY: 2 },
    { factor: 1, at: { x: 1, y: 2 } },
  ],
  [{ type: "tovane-preview-wheel", deltaY: 3 }, { by: { y: -3 } }],
  [{ type: "tovane-preview-zoom-key", key: "0" }, { type: "reset" }],
  [{ type: "tovane-preview-zoom", clientX: 1, deltaY: 1 }, null],
  [{ type: "tovane-preview-zoom", clientX: 1, clientY: 1, deltaY: Number.NaN }, null],
  [{ type: "tovane-preview-zoom-dblclick", clientX: "1", clientY: 1 }, null],
  [{ type: "tovane-preview-wheel", deltaX: Number.POSITIVE_INFINITY }, null],
  [null, null],
])("reads the frame's message %j", (message, gesture) => {
  // The wrapping object lets a null gesture be matched too, and a row name only the fields it
  // cares about.
  expect({ gesture: frameGesture(message, (point) => point) }).toMatchObject({ gesture });
});
