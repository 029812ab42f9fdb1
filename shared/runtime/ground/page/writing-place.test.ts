// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { WritingPlace } from "./writing-place.ts";

test.each([
  ["h1", false],
  ["button", true],
])("who wrote a message and presses %s in the work area goes on there: %s", (pressed, goesOn) => {
  document.body.innerHTML = `
    <div data-region="message"><textarea></textarea></div>
    <main data-region="tab"><h1>No page</h1><button></button></main>
  `;
  const message = document.querySelector("textarea");
  if (message) message.checkVisibility = () => true;
  message?.focus();
  const writing = new WritingPlace();
  message?.blur();
  document.querySelector(pressed)?.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  expect([writing.goBack(), writing.isMessage]).toEqual([goesOn, goesOn]);
});
