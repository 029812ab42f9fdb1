// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import type { PaletteEvent, PaletteRowView } from "#shared/types/palette.ts";
import { CommandPalette } from "./command-palette.tsx";

const row = (id: string): PaletteRowView => ({ id, type: "action", label: id });

function startPanel(results = [row("a"), row("b")]) {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const container = document.body.appendChild(document.createElement("div"));
  const root = createRoot(container);
  onTestFinished(() => {
    act(() => root.unmount());
    container.remove();
    vi.unstubAllGlobals();
  });
  const heard: PaletteEvent[] = [];
  act(() =>
    root.render(
      <CommandPalette
        {...{ query: "", placeholder: "", isPicker: false, pickerTitle: null }}
        {...{ contentSearchStatus: null, emptyMessage: null }}
        results={results}
        selectedIndex={0}
        onAction={(event) => heard.push(event)}
        onDismiss={() => {}}
      />,
    ),
  );
  return { container, heard };
}

test("an Enter that ends an input method's word runs no row", () => {
  const { heard } = startPanel();
  for (const isComposing of [true, false]) {
    const enter = new KeyboardEvent("keydown", { key: "Enter", isComposing, bubbles: true });
    document.activeElement?.dispatchEvent(enter);
  }
  expect(heard).toEqual([{ type: "select", index: 0, id: "a" }]);
});

test.each([
  ["the row to which the arrow keys have led, drawn so or not", "ab", ["b", "a"]],
  ["nothing where nothing is listed", "", []],
])("an Enter means %s", (_, ids, chosen) => {
  const { heard } = startPanel([...ids].map(row));
  for (const key of ["ArrowDown", "ArrowDown", "Enter", "ArrowUp", "Enter"])
    act(() => {
      const event = new KeyboardEvent("keydown", { key, bubbles: true });
      document.activeElement?.dispatchEvent(event);
    });
  expect(heard.flatMap((event) => (event.type === "select" ? event.id : []))).toEqual(chosen);
});

test("only a pointer that moves takes the selection", () => {
  const { container, heard } = startPanel();
  const moveTo = (clientX: number) =>
    container
      .querySelector("[aria-selected=false]")
      ?.dispatchEvent(new MouseEvent("mousemove", { clientX, bubbles: true }));
  moveTo(5);
  moveTo(5);
  expect(heard).toEqual([]);
  moveTo(6);
  expect(heard).toEqual([{ type: "hover", index: 1, id: "b" }]);
});
