// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { regionWalk } from "./region-walk.ts";

test("leads on from notices that another page draws, past the last region to the first", () => {
  document.body.innerHTML = ["sidebar", "message", "tabs", "notices"]
    .map((name) => `<div data-region="${name}"><input name="${name}"></div>`)
    .join("");
  // Sending the focus straight back imitates a region drawn elsewhere: the step finds the active
  // element outside the notices and has to remember that region itself.
  const [, message, , notices] = document.querySelectorAll("input");
  // That page has the keyboard then, and this one keeps its focus.
  notices?.addEventListener("focus", () => message?.focus());
  message?.focus();
  const step = (side: 1 | -1) => {
    regionWalk.step(side);
    return document.activeElement?.getAttribute("name");
  };
  // The second "message" is the stop at the notices. The third step counts from there, not from
  // the message box, and so wraps round to the sidebar; backwards the notices again read as
  // "message" before the tabs.
  expect([step(1), step(1), step(1)]).toEqual(["tabs", "message", "sidebar"]);
  expect([step(-1), step(-1)]).toEqual(["message", "tabs"]);
});

test("goes on from the web page that has the keyboard, of which this page knows nothing", () => {
  document.body.innerHTML = ["sidebar", "tab", "web-page", "panes"]
    .map((name) => `<div data-region="${name}"><input name="${name}"></div>`)
    .join("");
  for (const [side, name] of [
    [1, "panes"],
    [-1, "tab"],
  ] as const) {
    // With the focus on the body no region is found from it, so the step counts from the web-page
    // region: forward to the panes, back to the tab.
    (document.activeElement as HTMLElement).blur();
    regionWalk.step(side);
    expect(document.activeElement?.getAttribute("name")).toBe(name);
  }
});

test("ends where the user writes, but not at the answer to a dialog", () => {
  document.body.innerHTML = `
    <div data-region="tab"><button></button></div>
    <div role="dialog"><input name="answer"></div>
    <div data-region="message"><input name="message"></div>`;
  const [answer, message] = document.querySelectorAll("input");
  regionWalk.follow(document);
  regionWalk.step(1);
  const isWalking = () => document.documentElement.hasAttribute("data-walking");
  // Focus and input both reach the listeners of follow, but a field inside a dialog counts as on
  // the way.
  answer?.focus();
  answer?.dispatchEvent(new Event("input", { bubbles: true }));
  expect(isWalking()).toBe(true);
  // Focus alone is enough here, as it doesn't come from a step.
  message?.focus();
  expect(isWalking()).toBe(false);
});

// Pressure 0 doesn't settle it by itself: with a mouse the walk goes on, with a pen it ends.
test.each([
  ["a mouse", { pointerType: "mouse", pressure: 0.5 }, false],
  ["a pen that can't tell how hard it is pressed", { pointerType: "pen", pressure: 0 }, false],
  ["a screen reader", { pointerType: "mouse", pressure: 0 }, true],
])("whether the way goes on after a press by %s", (_name, press, isWalking) => {
  document.body.innerHTML = '<div data-region="tab"><button></button></div>';
  regionWalk.follow(document);
  regionWalk.step(1);
  document.querySelector("button")?.dispatchEvent(new PointerEvent("pointerdown", press));
  expect(document.documentElement.hasAttribute("data-walking")).toBe(isWalking);
});
