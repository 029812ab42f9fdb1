// @vitest-environment happy-dom
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { RowSelectionToggle } from "./row-selection-toggle.tsx";

test("selecting a row does not open it", () => {
  const [onRow, onToggle] = [vi.fn(), vi.fn()];
  const container = document.body.appendChild(document.createElement("div"));
  // Renders at once, so that the button is there for the query below.
  flushSync(() =>
    createRoot(container).render(
      // biome-ignore lint/a11y/noStaticElementInteractions: stands for a row
      <div onClick={onRow} onKeyDown={onRow}>
        <RowSelectionToggle icon="" selected={false} onToggle={onToggle} />
      </div>,
    ),
  );
  const toggle = container.querySelector("button");
  // A key event made by script presses nothing here, so the single toggle comes from `click()`.
  // The row listens for both events, and its count of 0 shows that neither got through.
  toggle?.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  toggle?.click();
  expect([onToggle.mock.calls.length, onRow.mock.calls.length]).toEqual([1, 0]);
});
