// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { WritingPlace } from "./writing-place.ts";

test.each([
  ["h1", false],
  ["main", false],
  ["button", true],
])("who presses %s goes on with the message: %s", (pressed, goesOn) => {
  document.body.innerHTML = `
    <main>
      <div data-region="message"><textarea></textarea></div>
      <div data-region="tab"><h1>No page</h1><button></button></div>
    </main>
  `;
  const message = document.querySelector("textarea");
  if (message) message.checkVisibility = () => true;
  message?.focus();
  const writing = new WritingPlace();
  message?.blur();
  document.querySelector(pressed)?.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  expect([writing.goBack(), writing.isMessage]).toEqual([goesOn, goesOn]);
});
