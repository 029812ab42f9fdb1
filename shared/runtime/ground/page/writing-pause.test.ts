// @vitest-environment happy-dom
import { setTimeout as wait } from "node:timers/promises";
import { expect, test } from "vitest";
import { untilWritingRests, watchWriting } from "./writing-pause.ts";

test("a question waits for who is writing, and not for who has pressed something since", async () => {
  // Adds the listeners on `window`; without `stop` at the end they would go on into the next test.
  const stop = watchWriting();
  // The pause is 500 ms, so 50 ms after a key the question still waits and this gives false. At
  // rest it resolves at once and gives true.
  const isAsked = () => Promise.race([untilWritingRests().then(() => true), wait(50, false)]);
  const field = document.body.appendChild(document.createElement("input"));
  // Who types a password once more begins by taking away the first.
  for (const init of [
    { key: "a" },
    { key: "a", ctrlKey: true },
    { key: "Backspace" },
    { key: "Process", isComposing: true },
  ]) {
    field.dispatchEvent(new KeyboardEvent("keydown", { ...init, bubbles: true }));
    expect(await isAsked()).toBe(false);
    // Sets `writtenAt` back, so that the next key begins from rest without a wait of 500 ms.
    window.dispatchEvent(new Event("pointerdown"));
    expect(await isAsked()).toBe(true);
  }
  field.remove();
  stop();
});

test("a key that is held down since before a dialog opened answers nothing there", () => {
  const stop = watchWriting();
  const dialog = document.body.appendChild(document.createElement("div"));
  dialog.setAttribute("role", "dialog");
  dialog.dataset.tabRing = "";
  const button = dialog.appendChild(document.createElement("button"));
  const isDropped = (repeat: boolean) => {
    const init = { key: "Enter", repeat, bubbles: true, cancelable: true };
    // `dispatchEvent` returns false once a listener has prevented a cancelable event.
    return !button.dispatchEvent(new KeyboardEvent("keydown", init));
  };
  expect([isDropped(false), isDropped(true)]).toEqual([false, true]);
  // The dropped repeat has itself counted as writing, in module state that outlives this test.
  window.dispatchEvent(new Event("pointerdown"));
  dialog.remove();
  stop();
});
