// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test } from "vitest";
import { holdVoiceKey } from "./hold-voice-key.ts";

let calls: string[];
let isWanted: boolean;
let unbind: () => void;

beforeEach(() => {
  calls = [];
  isWanted = true;
  unbind = holdVoiceKey({
    press: () => isWanted && calls.push("press") > 0,
    release: () => void calls.push("release"),
  });
});

afterEach(() => {
  unbind();
  document.body.replaceChildren();
});

/** A German keyboard has the beginning of an accent there. */
function fire(type: string, options: KeyboardEventInit = {}, target: Element = document.body) {
  const key = { key: "Dead", code: "Backquote", bubbles: true, cancelable: true, ...options };
  const event = new KeyboardEvent(type, key);
  target.dispatchEvent(event);
  return event.defaultPrevented;
}

test("speaks from the press to the release, whatever the key repeats meanwhile", () => {
  expect([fire("keydown"), fire("keydown", { repeat: true })]).toEqual([true, true]);
  const field = document.body.appendChild(document.createElement("textarea"));
  expect(fire("keydown", { repeat: true }, field)).toBe(true);
  fire("keyup", { code: "KeyA" });
  expect(calls).toEqual(["press"]);
  fire("keyup", {}, field);
  fire("keydown");
  window.dispatchEvent(new Event("blur"));
  fire("keyup");
  expect(calls).toEqual(["press", "release", "press", "release"]);
});

test.each<[string, string, KeyboardEventInit]>([
  ["in a text field", "<input>", {}],
  ["in an editor", "<div contenteditable><p></p></div>", {}],
  ["beside a web page", "<div data-web-page></div>", {}],
  ["with another key", "<button></button>", { key: "a", code: "KeyA" }],
  ["with Control", "<button></button>", { ctrlKey: true }],
  ["with Shift", "<button></button>", { key: "~", shiftKey: true }],
])("leaves the key alone %s", (_, html, options) => {
  document.body.innerHTML = html;
  const target = document.querySelector("body :not(:has(*))") as Element;
  expect(fire("keydown", options, target)).toBe(false);
  fire("keyup", options, target);
  expect(calls).toEqual([]);
});

test("leaves it to others while nobody listens", () => {
  isWanted = false;
  expect(fire("keydown")).toBe(false);
  fire("keyup");
  expect(calls).toEqual([]);
});
