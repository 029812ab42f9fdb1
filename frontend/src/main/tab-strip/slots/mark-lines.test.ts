// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { markLines } from "./mark-lines.ts";

test("marks a line between two slots that rest, and takes it back when one no longer does", () => {
  const area = document.createElement("div");
  area.innerHTML = "<i></i><i></i><i></i><i></i>";
  const draw = () => {
    markLines(area);
    return [...area.children]
      .map((slot) => (slot.hasAttribute("data-line") ? "|o" : " o"))
      .join("");
  };
  // The first slot has none before it, so it gets no line.
  expect(draw()).toBe(" o|o|o|o");
  area.children[1]?.setAttribute("data-marked", "true");
  // The marked slot loses its own line and the one behind it; the fourth still follows a slot that
  // rests.
  expect(draw()).toBe(" o o o|o");
  area.children[1]?.setAttribute("data-marked", "false");
  area.children[3]?.setAttribute("data-state", "exiting");
  expect(draw()).toBe(" o|o|o o");
});
