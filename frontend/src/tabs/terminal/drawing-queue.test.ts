/*
 * Checks the order, the dropping and the pausing of the queue's output. The first two tests use a
 * fake emulator that holds each piece until `finish`, and no timing of paintings, so no rests
 * occur. The third draws at once and runs on fake timers.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { DrawingQueue } from "./drawing-queue.ts";

function startEmulator() {
  let drawn = "";
  const waiting: (() => void)[] = [];
  const queue = new DrawingQueue((text, onDrawn) => {
    waiting.push(() => {
      drawn += text;
      onDrawn();
    });
  });
  // Loops until nothing waits, because a finished piece can make the queue hand over the next.
  const finish = () => {
    while (waiting.length > 0) waiting.shift()?.();
    return drawn;
  };
  return { queue, finish };
}

test("all output is drawn in its order, but for what a new drawing makes void", () => {
  const { queue, finish } = startEmulator();
  queue.add("a".repeat(100_000));
  queue.add("b");
  expect(queue.isEmpty).toBe(false);
  expect(finish()).toBe(`${"a".repeat(100_000)}b`);
  expect(queue.isEmpty).toBe(true);

  // Two pieces of 32,768 characters are with the emulator at once; the other 934,464 are dropped.
  // So 65,536 + 5 = 65,541 characters follow the 100,001 from before.
  queue.add("c".repeat(1_000_000));
  queue.beginWith("new");
  queue.add("er");
  const after = finish().slice(100_001);
  expect(after.length).toBeLessThan(100_000);
  expect(after.endsWith("cnewer")).toBe(true);
});

test("a hidden emulator rests until it is shown, or has got too much to hold back", () => {
  const { queue, finish } = startEmulator();
  queue.setShown(false);
  queue.add("a");
  expect(finish()).toBe("");
  queue.setShown(true);
  expect(finish()).toBe("a");
  queue.setShown(false);
  // Reaches the limit for hidden output exactly. Two pieces go out, then the remainder is below
  // the limit and waits again.
  queue.add("b".repeat(500_000));
  expect(finish().length).toBeGreaterThan(1);
});

test("after each painting an emulator rests nine times as long, unless the user does something in it", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let drawn = "";
  const queue = new DrawingQueue(
    (text, onDrawn) => {
      drawn += text;
      onDrawn();
    },
    async () => 20,
  );
  queue.add("a");
  queue.add("b");
  // A painting of 20 ms brings a rest of 9 × 20 = 180 ms, so "b" still waits at 179 and "c" can
  // replace it.
  await vi.advanceTimersByTimeAsync(179);
  expect(drawn).toBe("a");
  queue.beginWith("c");
  await vi.advanceTimersByTimeAsync(1);
  expect(drawn).toBe("ac");
  queue.add("d");
  // Ends the rest after "c", which lets "d" out. For a second no new rest begins, so "e" follows
  // without any time passing.
  queue.hurry();
  queue.add("e");
  expect(drawn).toBe("acde");
});
