/*
 * Walks from each answer of `nextFrameAt` to the next and compares the times with a full list.
 */
import { expect, test } from "vitest";
import { nextFrameAt } from "./face-clock.ts";

test("draws a face quickly during its blink, up to the open eyes, and seldom otherwise", () => {
  // It blinks from 590 to 990 ms.
  const blinks = { cycleMs: 5000, startMs: 4010 };
  const frames: number[] = [];
  for (let now = 0; now < 1400; now = nextFrameAt(now, blinks)) frames.push(now);
  // After 480 the glow alone would wait until 720, but the blink at 590 rounds up to 600.
  expect(frames).toEqual([0, 240, 480, 600, 660, 720, 780, 840, 900, 960, 1020, 1200]);
});
