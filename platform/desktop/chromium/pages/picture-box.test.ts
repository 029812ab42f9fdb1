/*
 * Draws small boxes and compares them with rows of letters. The colours come from drawBox and the
 * outline from shapeOf, and what no strip covers stays a space, so a row matches only if both
 * agree. Photos reach drawBox through cutOut.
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
  // At radius 4 the first row loses 4 - sqrt(16 - 3.5 * 3.5), about 2.06, so 2 pixels at each
  // side; the next lose 0.88, rounded to 1, and 0.29, rounded to 0.
  const corner = ["  ++++++  ", " +......+ ", "+........+"];
  const lines = linesOf(10, 8, style);
  expect(lines.slice(0, 4)).toEqual([...corner, "+........+"]);
  expect(lines.slice(4)).toEqual(lines.slice(0, 4).reverse());
});

test("a photo goes on to the sides of a wider box, and shows the ground where its page drew nothing", () => {
  const [clear, red] = [
    [0, 255, 0, 0],
    [255, 0, 0, 255],
  ];
  const line = [clear, red, red, red, clear].flat();
  const whole = { width: 5, height: 2, data: Uint8Array.from([...line, ...line]) };
  const photo = cutOut(whole, { x: 0, y: 0, width: 9, height: 1 });
  const squareStyle = { ...style, cornerRadius: 0 };
  // The photo begins at place 2, so places 0 to 8 take its columns 0, 0, 0, 1, 2, 3, 4, 4, 4. The
  // clear ones have opacity 0 and give way to the ground.
  expect(linesOf(9, 3, squareStyle, photo)).toEqual(["+++++++++", "+..rrr..+", "+++++++++"]);
  const roundStyle = { ...style, cornerRadius: 1 };
  // Radius 1 skips a column at each end of the photo, so only columns 1 to 3 are used, and these
  // are red.
  expect(linesOf(9, 3, roundStyle, photo)).toEqual(["+++++++++", "+rrrrrrr+", "+++++++++"]);
  expect(cutOut(whole, { x: 5, y: 0, width: 9, height: 1 })).toBeNull();
});
