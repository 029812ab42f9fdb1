/*
 * Draws small boxes and compares them as rows of letters, so a wrong pixel shows up at its place
 * in the row. Both tests go through linesOf, which leaves a blank wherever shapeOf covers nothing.
 */
import { expect, test } from "vitest";
import { type BoxStyle, cutOut, drawBox, type Pixels, shapeOf } from "./picture-box.ts";

const style: BoxStyle = {
  cornerRadius: 4,
  borderWidth: 1,
  color: [0, 0, 9],
  borderColor: [7, 7, 7],
};

/** What shows of a box, each pixel as a letter. */
function linesOf(width: number, height: number, style: BoxStyle, photo: Pixels | null = null) {
  const lines = Array.from({ length: height }, () => Array(width).fill(" "));
  const drawn = drawBox({ width, height }, style, photo);
  const letterAt = (index: number) => {
    // The drawn bytes begin with blue, while the colors of a style and the data of a photo begin
    // with red.
    const [blue, green, red] = drawn.subarray(index * 4);
    if (green === 7) return "+";
    return red === 255 ? "r" : blue === 9 ? "." : "?";
  };
  for (const [x, y, across, down] of shapeOf({ x: 0, y: 0, width, height }, style.cornerRadius)) {
    for (let row = y; row < y + down; row++) {
      for (let at = x; at < x + across; at++) lines[row]?.splice(at, 1, letterAt(row * width + at));
    }
  }
  return lines.map((line) => line.join(""));
}

test("a box has round corners and a line around it", () => {
  const corner = ["  ++++++  ", " +......+ ", "+........+"];
  const lines = linesOf(10, 8, style);
  expect(lines.slice(0, 4)).toEqual([...corner, "+........+"]);
  expect(lines.slice(4)).toEqual(lines.slice(0, 4).reverse());
});

test("a photo goes on to the sides of a wider box, and shows the ground where its page drew nothing", () => {
  // The first pixel is green with alpha 0. Were its alpha ignored, it would come out as "?" and
  // not as the "." of the ground.
  const data = Uint8Array.from([0, 255, 0, 0, 255, 0, 0, 255, 255, 0, 0, 255, 0, 255, 0, 0]);
  const whole = { width: 2, height: 2, data };
  const firstLine = cutOut(whole, { x: 0, y: 0, width: 9, height: 1 });
  expect(linesOf(6, 3, { ...style, cornerRadius: 0 }, firstLine)).toEqual([
    "++++++",
    "+..rr+",
    "++++++",
  ]);
  // The photo is 2 wide, so a cut that begins at x 2 holds no pixel.
  expect(cutOut(whole, { x: 2, y: 0, width: 9, height: 1 })).toBeNull();
});
