/*
 * Fetches a large answer from the address that LargeAnswers gives it, and lets another one fail
 * that nobody fetches. Both tests share one listening instance.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { LargeAnswers } from "./large-answers.ts";

/**
 * The pattern repeats after 251 bytes, so a block of 256 that got lost or swapped would shift the
 * values and fail the comparison.
 */
const file = new Uint8Array(3 * 1024 * 1024 + 7).map((_, index) => index % 251);
const answers = new LargeAnswers();

beforeAll(() => answers.listen());
afterAll(() => answers.close());

function answer(length: number) {
  const headers = { "Content-Type": "video/webm", "Content-Length": String(length) };
  return new Response(file.slice(0, length), { status: 206, headers });
}

test("a large answer comes once from an address that nobody can guess", async () => {
  const address = answers.addressOf(answer(file.length)) ?? "";
  const response = await fetch(address);
  expect([response.status, response.headers.get("Content-Type")]).toEqual([206, "video/webm"]);
  expect(Buffer.from(await response.arrayBuffer()).equals(file)).toBe(true);
  expect((await fetch(address)).status).toBe(404);
  expect(answers.addressOf(answer(100))).toBeNull();
});

test("an answer that fails before anybody has asked for it ends without a word", async () => {
  // The timers must be fake before the offer, so that one set by it runs out in the 30 s below.
  vi.useFakeTimers();
  const refused = vi.fn();
  process.on("unhandledRejection", refused);
  answers.offer(new Response(new ReadableStream({ start: (body) => body.error("aborted") })));
  vi.advanceTimersByTime(30_000);
  vi.useRealTimers();
  // Node reports unhandled rejections before it runs this callback. It has to be the real
  // setImmediate, so the fake timers end first.
  await new Promise(setImmediate);
  process.off("unhandledRejection", refused);
  expect(refused).not.toHaveBeenCalled();
});
