// @vitest-environment happy-dom
import { setTimeout as wait } from "node:timers/promises";
import { expect, test } from "vitest";
import { untilWritingRests, watchWriting } from "./writing-pause.ts";

test("a question waits for who is writing, and not for who has pressed something since", async () => {
  const stop = watchWriting();
  const isAsked = () => Promise.race([untilWritingRests().then(() => true), wait(50, false)]);
  window.dispatchEvent(new KeyboardEvent("keydown", { key: "a" }));
  expect(await isAsked()).toBe(false);
  window.dispatchEvent(new Event("pointerdown"));
  expect(await isAsked()).toBe(true);
  stop();
});
