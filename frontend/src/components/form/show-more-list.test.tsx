// @vitest-environment happy-dom
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { ShowMoreList } from "./show-more-list.tsx";

// The numbers come from 60 items, a cap of 8 and pieces of 24: two steps lead from 24 over 48 to
// 72, of which only 60 exist. Closing and opening again starts at 24.
test("a long list is drawn piece by piece, each time that it is opened", () => {
  // Each new observer puts its own callback here, so the second call reaches the element that the
  // first one brought. `flushSync` has that element mounted by then.
  let comeNear = () => {};
  onTestFinished(() => void vi.unstubAllGlobals());
  vi.stubGlobal(
    "IntersectionObserver",
    class {
      constructor(hear: (entries: object[]) => void) {
        comeNear = () => flushSync(() => hear([{ isIntersecting: true }]));
      }
      observe() {}
      disconnect() {}
    },
  );
  const container = document.body.appendChild(document.createElement("div"));
  const items = [...Array(60).keys()].map((number) => <p key={number}>{number}</p>);
  flushSync(() => createRoot(container).render(<ShowMoreList>{items}</ShowMoreList>));
  const count = () => container.querySelectorAll("p").length;
  const press = () => flushSync(() => container.querySelector("button")?.click());

  expect(count()).toBe(8);
  press();
  expect(count()).toBe(24);
  comeNear();
  comeNear();
  expect(count()).toBe(60);
  press();
  press();
  expect(count()).toBe(24);
});
