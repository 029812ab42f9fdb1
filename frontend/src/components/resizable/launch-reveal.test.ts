// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { sidebarRevealCheckEvent } from "./boot-cover.ts";
import { isLaunchRevealComplete, LaunchReveal } from "./launch-reveal.ts";

beforeEach(() => {
  vi.useFakeTimers();
  // The overlay has no `data-dismissed`, so the page counts as covered. The content must be the
  // last child of `inner`, since that is how the reveal finds it.
  document.body.innerHTML = `
    <div id="boot-overlay"></div>
    <div id="inner"><div id="snapshot"></div><nav id="content"><b id="row">Row</b></nav></div>`;
});

afterEach(() => {
  vi.useRealTimers();
  document.body.replaceChildren();
  // The mark sits on the root element, which clearing the body does not reach; left there, it
  // would carry over into the next test.
  delete document.documentElement.dataset.sidebarLaunchReveal;
});

const byId = (id: string) => document.getElementById(id) as HTMLElement;

function startReveal() {
  const reveal = new LaunchReveal(byId("inner"), byId("snapshot"));
  reveal.start();
  return reveal;
}

test("slides a picture of the content in once the page is uncovered", () => {
  startReveal();
  vi.advanceTimersByTime(1000);
  expect(byId("inner").style.transform).toBe("translateX(-100%)");

  byId("boot-overlay").dataset.dismissed = "";
  window.dispatchEvent(new Event(sidebarRevealCheckEvent));
  // Long enough for both steps, the event's attempt and the frame after it, but not for the end of
  // the slide.
  vi.advanceTimersByTime(100);
  expect(byId("inner").style.transform).toBe("none");
  expect(byId("snapshot").innerHTML).toContain("<b>Row</b>");
  expect([byId("content").style.opacity, isLaunchRevealComplete()]).toEqual(["0", false]);

  // The slide finishes 380 + 40 ms after its frame, well before the fallback at 2380 ms.
  vi.advanceTimersByTime(420);
  expect([byId("content").style.opacity, isLaunchRevealComplete()]).toEqual(["", true]);
  expect(byId("snapshot").childElementCount).toBe(0);
});

test("shows the content in time when the page stays covered", () => {
  startReveal();
  // Exactly 380 + 2000 ms, when the fallback ends the reveal with the overlay still there.
  vi.advanceTimersByTime(2380);
  expect([byId("inner").style.transform, isLaunchRevealComplete()]).toEqual(["", true]);
});
