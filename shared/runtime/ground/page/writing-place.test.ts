// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { beginInWork, WritingPlace } from "./writing-place.ts";

test.each([
  ["h1", false],
  ["main", false],
  ["button", true],
  ["a dropped tab", false],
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
  // The constructor notes the field that has the keyboard now, so the focus has to come before it.
  // The blur after it leaves `goBack` something to do.
  const writing = new WritingPlace();
  message?.blur();
  if (pressed === "a dropped tab") beginInWork();
  else document.querySelector(pressed)?.dispatchEvent(new Event("pointerdown", { bubbles: true }));
  // A press on the heading or on `main` ends in `noteWork`, which clears the place, so `goBack`
  // answers false. `noteArea` passes over a button, and the message stays.
  expect([writing.goBack(), writing.isMessage]).toEqual([goesOn, goesOn]);
});

test.each([
  ["message", false],
  ["address", true],
])("who presses a panel above the work area goes on with the %s: %s", (name, goesOn) => {
  document.body.innerHTML = `
    <div data-region="message"><textarea name="message"></textarea></div>
    <div data-region="tab"><textarea name="address"></textarea></div>
  `;
  document.querySelector<HTMLElement>(`[name=${name}]`)?.focus();
  const writing = new WritingPlace();
  document.elementsFromPoint = () => [...document.querySelectorAll("[data-region=tab]")];
  expect(writing.notePressAbove({ x: 0, y: 0 })).toBe(true);
  const isFocused = document.activeElement?.getAttribute("name") === name;
  // The message lies outside the area and loses the keyboard. The address lies within it and keeps
  // both the keyboard and its place, but is no message either.
  expect([isFocused, writing.isMessage]).toEqual([goesOn, false]);
});

test("who has given a name in the sidebar goes on where they wrote before", () => {
  document.body.innerHTML = `
    <div data-region="sidebar"><input></div>
    <div data-region="message"><textarea></textarea></div>
    <div data-region="tab"><textarea name="file"></textarea></div>
  `;
  const writing = new WritingPlace();
  const [name, file] = ["input", "[name=file]"].map((field) =>
    document.querySelector<HTMLElement>(field),
  );
  if (file) file.checkVisibility = () => true;
  file?.focus();
  // The sidebar is among the `passing` places, so this focus is not noted and the file stays the
  // place to go back to.
  name?.focus();
  name?.remove();
  expect([writing.goBack(), writing.isMessage]).toEqual([true, false]);
  expect(document.activeElement).toBe(file);
});
