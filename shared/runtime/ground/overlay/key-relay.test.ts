// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { TypedKey } from "../../../types/typed-keys.ts";
import { KeyRelay } from "./key-relay.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const settle = () => vi.advanceTimersByTimeAsync(0);

/** A page whose field writes down the keys that reach it. */
function openPage({ isForHere = true } = {}) {
  const page = { isForHere, isReady: true };
  const sent: string[] = [];
  let arrive = (_keys: TypedKey[]) => {};
  const relay = new KeyRelay(
    {
      send: (keys) => sent.push(keys.map(({ key }) => key).join("")),
      onArrival(listener) {
        arrive = listener;
        return () => {};
      },
    },
    { isForHere: () => page.isForHere, isReady: () => page.isReady },
  );
  const field = document.createElement("input");
  document.body.append(field);
  let typed = "";
  field.addEventListener("keydown", (event) => {
    typed += event.key;
    event.preventDefault();
  });
  field.focus();
  onTestFinished(relay.start());
  onTestFinished(() => field.remove());

  const type = (text: string, options: KeyboardEventInit = {}) => {
    for (const key of text) {
      const init = { key, bubbles: true, cancelable: true, ...options };
      field.dispatchEvent(new KeyboardEvent("keydown", init));
    }
  };
  const sendHere = (text: string, time = 0) =>
    arrive([...text].map((key) => ({ key, code: "", shiftKey: false, time })));
  const fire = (event: "focus" | "blur") => window.dispatchEvent(new Event(event));
  return { page, relay, sent, type, sendHere, fire, typed: () => typed };
}

test("what is typed for a panel goes along with the keyboard, and chords act at once", () => {
  const { page, sent, type, fire, typed } = openPage();
  type("a");
  page.isForHere = false;
  type("bc");
  type("k", { ctrlKey: true });
  fire("blur");
  expect([typed(), sent]).toEqual(["ak", ["bc"]]);
});

test("what comes with the keyboard stands before what is typed next", async () => {
  const { page, type, sendHere, fire, typed } = openPage({ isForHere: false });
  page.isForHere = true;
  page.isReady = false;
  fire("focus");
  type("cd");
  sendHere("a");
  sendHere("b");
  expect(typed()).toBe("");
  page.isReady = true;
  window.dispatchEvent(new Event("focusin"));
  type("e");
  await settle();
  expect(typed()).toBe("abcde");
});

test("what several other pages have kept comes in the order in which it was typed", async () => {
  const { page, relay, sendHere, typed } = openPage({ isForHere: false });
  sendHere("b", 2);
  sendHere("a", 1);
  page.isForHere = true;
  await relay.replay();
  expect(typed()).toBe("ab");
});

test("a panel that has the keyboard and no focus yet loses no key, and one without any gets them all", async () => {
  const { page, type, sendHere, fire, typed } = openPage({ isForHere: false });
  page.isForHere = true;
  page.isReady = false;
  fire("focus");
  sendHere("");
  type("a");
  expect(typed()).toBe("");
  vi.advanceTimersByTime(300);
  type("b");
  await settle();
  expect(typed()).toBe("ab");
});

test.each(["a press", "no word for a while"])("after %s nothing is waited for", async (end) => {
  const { page, type, fire, typed } = openPage({ isForHere: false });
  page.isForHere = true;
  fire("focus");
  type("a");
  if (end === "a press") window.dispatchEvent(new Event("pointerdown"));
  else vi.advanceTimersByTime(1500);
  type("b");
  await settle();
  expect(typed()).toBe("ab");
});

test("a panel that does not come leaves the keys to the page", async () => {
  const { page, relay, sent, type, typed } = openPage();
  page.isForHere = false;
  type("ab");
  page.isForHere = true;
  await relay.replay();
  expect([typed(), sent]).toEqual(["ab", []]);
});
