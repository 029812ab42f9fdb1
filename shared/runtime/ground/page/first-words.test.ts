// @vitest-environment happy-dom
import { expect, onTestFinished, test } from "vitest";
import {
  catchFirstWords,
  leaveFirstWords,
  noteKeysInOrder,
  reserveFirstWords,
  takeFirstSearch,
} from "./first-words.ts";

test("what is typed again because it came before the page stands before what the user types there", () => {
  window.tovane = {} as typeof window.tovane;
  onTestFinished(() => {
    delete window.tovane;
    document.documentElement.removeAttribute("data-keys-in-order");
  });
  catchFirstWords();
  const field = document.querySelector("#first-words") as HTMLTextAreaElement;
  const type = (key: string, location = 0) => {
    field.dispatchEvent(new KeyboardEvent("keydown", { key, location }));
    field.setRangeText(key, field.selectionStart, field.selectionEnd, "end");
    field.dispatchEvent(new Event("input"));
  };
  const typeAgain = (key: string) => type(key, KeyboardEvent.DOM_KEY_LOCATION_RIGHT);
  type("c");
  typeAgain("a");
  type("d");
  typeAgain("b");
  noteKeysInOrder();
  type("e");
  typeAgain("f");
  reserveFirstWords()((words) => expect(words).toBe("abcdef"));
  expect.assertions(1);
});

test("who begins a conversation beside the settings, open since a reload, can write at once", () => {
  catchFirstWords();
  const field = document.querySelector("#first-words") as HTMLTextAreaElement;
  leaveFirstWords();
  catchFirstWords();
  expect(field.hidden).toBe(false);
});

test("a search that was begun early gives the keyboard back, also when a tab has reserved the words by then", () => {
  document.body.innerHTML = "";
  catchFirstWords();
  const field = document.activeElement;
  field?.dispatchEvent(new KeyboardEvent("keydown", { key: "k", ctrlKey: true }));
  reserveFirstWords();
  expect(document.activeElement).not.toBe(field);
  expect([takeFirstSearch(), document.activeElement]).toEqual(["", field]);
});

test("a press beside all fields and buttons does not end the catching, but for one in the work area", () => {
  document.body.innerHTML = `<p>Logo</p><button>Retry</button><main data-region="tab"><i>A file</i></main>`;
  catchFirstWords();
  const press = (name: string) => {
    const event = new MouseEvent("mousedown", { bubbles: true, cancelable: true });
    return document.querySelector(name)?.dispatchEvent(event);
  };
  expect([press("p"), press("button"), press("i")]).toEqual([false, true, true]);
  reserveFirstWords();
  expect(press("p")).toBe(true);
});
