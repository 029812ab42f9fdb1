// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import type { PaletteEvent, PaletteRowView } from "#shared/types/palette.ts";
import { CommandPalette } from "./command-palette.tsx";

const row = (id: string): PaletteRowView => ({ id, type: "action", label: id });

/**
 * Mounts the palette in a real document and gathers in `heard` what it reports. Nothing reacts to
 * those events: `selectedIndex` stays as it was until a test calls `draw`, which renders into the
 * same root and so keeps the component's state.
 */
function startPanel(results = [row("a"), row("b")]) {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const container = document.body.appendChild(document.createElement("div"));
  const root = createRoot(container);
  // Unmounting comes first, while the container and the stubbed flag that `act` looks for are
  // still there.
  onTestFinished(() => {
    act(() => root.unmount());
    container.remove();
    vi.unstubAllGlobals();
  });
  const heard: PaletteEvent[] = [];
  const draw = (results: PaletteRowView[], selectedIndex = 0) =>
    act(() =>
      root.render(
        <CommandPalette
          {...{ query: "", placeholder: "", isPicker: false, pickerTitle: null }}
          {...{ contentSearchStatus: null, emptyMessage: null, results, selectedIndex }}
          onAction={(event) => heard.push(event)}
          onDismiss={() => {}}
        />,
      ),
    );
  draw(results);
  return { container, heard, draw };
}

/**
 * Goes to whatever has the focus, so the palette must have taken it on mounting. The key has to
 * bubble, as React listens at the root container.
 */
const press = (key: string) =>
  act(() => {
    document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
  });

test("an Enter that ends an input method's word runs no row", () => {
  const { heard } = startPanel();
  for (const isComposing of [true, false]) {
    const enter = new KeyboardEvent("keydown", { key: "Enter", isComposing, bubbles: true });
    document.activeElement?.dispatchEvent(enter);
  }
  expect(heard).toEqual([{ type: "select", index: 0, id: "a" }]);
});

// With two rows, the second ArrowDown stays on b instead of wrapping round to a, so the Enters
// give b, then a. The drawn index is 0 throughout.
test.each([
  ["the row to which the arrow keys have led, drawn so or not", "ab", ["b", "a"]],
  ["nothing where nothing is listed", "", []],
])("an Enter means %s", (_, ids, chosen) => {
  const { heard } = startPanel([...ids].map(row));
  for (const key of ["ArrowDown", "ArrowDown", "Enter", "ArrowUp", "Enter"]) press(key);
  expect(heard.flatMap((event) => (event.type === "select" ? event.id : []))).toEqual(chosen);
});

test("an Enter means the row that the arrow keys chose, also when more is found meanwhile", () => {
  const { heard, draw } = startPanel();
  press("ArrowDown");
  draw([row("a"), row("b"), row("c")]);
  press("Enter");
  // The drawn index catches up with the choice here. Without this step, the 0 that follows would
  // be no change from the earlier draws.
  draw([row("a"), row("b"), row("c")], 1);
  // A shorter list, or a press elsewhere, has led the selection back.
  draw([row("a"), row("b"), row("c")], 0);
  press("Enter");
  expect(heard.filter(({ type }) => type === "select")).toMatchObject([{ id: "b" }, { id: "a" }]);
});

test("an Enter that is quicker than the list says what was typed", () => {
  const { container, heard } = startPanel();
  const field = container.querySelector("input") as HTMLInputElement;
  act(() => {
    // React overrides `value` on the field itself to track it. The prototype's setter goes round
    // that, so the input event counts as a change.
    const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value") ?? {};
    set?.call(field, "vault");
    field.dispatchEvent(new Event("input", { bubbles: true }));
  });
  // Nothing was redrawn, so the rows still belong to the empty query, and row a must not run.
  field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  expect(heard.at(-1)).toEqual({ type: "run", query: "vault" });
});

test("only a pointer that moves takes the selection", () => {
  const { container, heard } = startPanel();
  const moveTo = (clientX: number) =>
    container
      .querySelector("[aria-selected=false]")
      ?.dispatchEvent(new MouseEvent("mousemove", { clientX, bubbles: true }));
  // The first move only tells where the pointer is, and the second has the same `clientX`.
  moveTo(5);
  moveTo(5);
  expect(heard).toEqual([]);
  moveTo(6);
  expect(heard).toEqual([{ type: "hover", index: 1, id: "b" }]);
});
