// @vitest-environment happy-dom
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { capKeptPage } from "../lifecycle/kept-pages.ts";
import type { KeptPage } from "./page-forms.ts";
import { giveBackScript, keepPageScript, noteTypingScript } from "./signals-script.ts";

const form = `
  <input id="search" name="q" value="old words"><input type="password" name="key">
  <input name="card" autocomplete="billing cc-number"><input type="hidden" name="token">
  <input type="radio" name="way" value="foot" checked><input type="radio" name="way" value="bus">
  <input type="checkbox" name="saw" value="mill" checked><input type="checkbox" name="saw" value="bear">
  <input name="friend"><input name="friend"><select><option>One</option><option>Two</option></select>
  <textarea id=":r1:">"Quoted"</textarea><input id="shown" autocomplete="current-password">`;

const run = (script: string) => new Function(`return ${script}`)();
const fields = () => [...document.querySelectorAll<HTMLInputElement>("input, select, textarea")];
const stateOf = () =>
  fields().map(({ checked, value }) => (checked === undefined ? value : [value, checked]));
const openAnew = () => {
  for (const name of ["typedInto", "secretFields", "lettersElsewhere", "firstTexts"])
    Reflect.deleteProperty(globalThis, name);
  document.body.innerHTML = form;
};

beforeEach(() => {
  vi.stubGlobal("scrollTo", () => {});
  openAnew();
});

function type(field: HTMLInputElement | HTMLTextAreaElement, text: string) {
  field.dispatchEvent(new Event("beforeinput", { bubbles: true, composed: true }));
  field.value = text;
  field.dispatchEvent(new Event("input", { bubbles: true }));
}

function fillIn() {
  const [, key, card, token, , bus, mill, bear, , friend, choice, text, shown] = fields();
  for (const field of [key, card, token, friend, text, shown]) if (field) field.value = "Anna";
  if (choice) choice.value = "Two";
  for (const box of [bus, mill, bear]) box?.click();
}

test("a page that is opened anew gets what the user has entered, each field its own", async () => {
  fillIn();
  const entered = stateOf();
  const kept: KeptPage = run(keepPageScript);
  expect(kept.fields.map(({ value }) => value)).toEqual([
    true,
    false,
    true,
    "Anna",
    ["Two"],
    "Anna",
  ]);
  openAnew();
  expect(await run(giveBackScript({ ...kept, url: "https://other.test/" }))).toBe(false);
  const untouched = stateOf();
  expect(await run(giveBackScript(kept))).toBe(true);
  const secret = [1, 2, 3, 12];
  expect(stateOf()).toEqual(
    entered.map((state, at) => (secret.includes(at) ? untouched[at] : state)),
  );
});

test("what the user writes first in the new page stays, behind a longer text that comes back", async () => {
  fillIn();
  const kept: KeptPage = run(keepPageScript);
  openAnew();
  run(noteTypingScript);
  const [friend, , text] = fields().slice(9) as [HTMLInputElement, Element, HTMLTextAreaElement];
  text.value = "";
  type(friend, "Ben");
  type(text, " and Ben");
  for (const _ of [1, 2]) await run(giveBackScript(kept));
  expect([friend.value, text.value]).toEqual(["Ben", "Anna and Ben"]);
});

test.each([
  ["alone", "Ann", "Ann", "Anna"],
  ["and the user has gone on in it", "Anna", "Dear Anna", "Dear Anna"],
  ["and what the user has added to an older one stands behind it", "An", "An!", "Anna!"],
])("a draft that the page has kept itself is there once, %s", async (_, draft, typed, text) => {
  fillIn();
  const kept: KeptPage = run(keepPageScript);
  openAnew();
  run(noteTypingScript);
  const field = fields()[11] as HTMLInputElement;
  field.value = draft;
  field.dispatchEvent(new Event("input", { bubbles: true }));
  if (typed !== draft) type(field, typed);
  await run(giveBackScript(kept));
  expect(field.value).toBe(text);
});

test("a sign-in at the same address gets nothing of what was entered, but for what has the same name", async () => {
  document.body.innerHTML = "<input><input><input name=mail><textarea></textarea>";
  for (const [at, field] of fields().entries()) field.value = "long ".repeat(at + 1);
  const kept: KeptPage = run(keepPageScript);
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  document.body.innerHTML = "<input><input type=password><input name=mail>";
  const isBack = run(giveBackScript(kept));
  await vi.runAllTimersAsync();
  expect([await isBack, ...fields().map(({ value }) => value)]).toEqual([
    ...[false, "", ""],
    "long long long ",
  ]);
});

test("of too much the largest texts are left out", () => {
  const values = [80_000, 30_000, 10].map((length) => "x".repeat(length));
  const kept = values.map((value, at) => ({ selector: `#f${at}`, value }));
  const page = { url: "", scrollY: 5, fields: kept, focused: null };
  expect(capKeptPage(page)).toEqual({ ...page, fields: kept.slice(1) });
});

test("a pasted picture that is too much goes alone, and the words around it stay", () => {
  const picture = `<img alt="Map" src="data:image/png;base64,${"x".repeat(200_000)}">`;
  const fields = [{ selector: "#letter", value: `<p>Dear Anna</p>${picture}<p>Yours, Ben</p>` }];
  const page = { url: "", scrollY: 0, fields, focused: null };
  const value = "<p>Dear Anna</p><p>Yours, Ben</p>";
  expect(capKeptPage(page).fields).toEqual([{ selector: "#letter", value }]);
});
