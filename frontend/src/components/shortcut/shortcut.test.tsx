// @vitest-environment happy-dom

import { flushSync } from "react-dom";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test } from "vitest";
import { normalizeShortcutKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { SelectionModel } from "#shared/runtime/ground/stores/selection-model.ts";
import { runtime } from "../../runtime.ts";
import { routeSelectionClick, useSelectionShortcuts } from "./selection-shortcuts.ts";
import { useShortcut, useShortcutLayer, useShortcutScope } from "./use-shortcut.ts";

const store = runtime.shortcut;
let root: Root;
let calls: string[];

beforeEach(() => {
  root = createRoot(document.createElement("div"));
  calls = [];
});

afterEach(() => draw(null));

function draw(view: React.ReactNode) {
  flushSync(() => root.render(view));
}

function press(key: string) {
  calls = [];
  store.dispatchShortcut(key, false);
  return calls;
}

function Key({ name, state = 0 }: { name: string; state?: number }) {
  const decline = () => {
    calls.push(`${name}${state}`);
    return false;
  };
  useShortcut("escape", decline, {}, [state > 1]);
  return null;
}

test("registers a key while its component is shown", () => {
  draw([<Key key="a" name="a" />, <Key key="b" name="b" />]);
  expect(press("escape")).toEqual(["a0", "b0"]);
  // The handler of the last registration answers; a new one goes to the end of the line.
  draw([<Key key="a" name="a" state={1} />, <Key key="b" name="b" />]);
  expect(press("escape")).toEqual(["a0", "b0"]);
  draw([<Key key="a" name="a" state={2} />, <Key key="b" name="b" />]);
  expect(press("escape")).toEqual(["b0", "a2"]);
  draw(null);
  expect(press("escape")).toEqual([]);
  expect(store.registeredKeys).not.toContain("escape");
});

function Layer({ id, scope }: { id: string | null; scope: string | null }) {
  useShortcutLayer(id, { escape: () => calls.push(`close ${id}`) });
  useShortcutScope(scope);
  return null;
}

test("keeps a layer and a scope while their component is shown", () => {
  draw(<Layer id="dialog" scope="Drive" />);
  expect([press("escape"), store.activeScope]).toEqual([["close dialog"], "Drive"]);
  draw(<Layer id={null} scope={null} />);
  expect([store.hasOverlay, store.activeScope]).toEqual([false, null]);
  draw(<Layer id="palette" scope="Drive" />);
  draw(null);
  expect([store.hasOverlay, store.activeScope]).toEqual([false, null]);
});

function List({ selection, ids }: { selection: SelectionModel; ids: string[] }) {
  useSelectionShortcuts({ selection, getVisibleIds: () => ids });
  return null;
}

test("selects a list by its keys, and declines them when there is nothing to do", () => {
  const selectAll = normalizeShortcutKey("mod+a");
  const selection = new SelectionModel(() => ["a", "b"]);
  draw(<List selection={selection} ids={[]} />);
  expect(store.dispatchShortcut(selectAll, false)).toBe(false);
  draw(<List selection={selection} ids={["a", "b"]} />);
  expect(store.dispatchShortcut(selectAll, false)).toBe(true);
  expect(selection.count).toBe(2);
  expect(store.dispatchShortcut("escape", false)).toBe(true);
  expect(store.dispatchShortcut("escape", false)).toBe(false);

  const click = { shiftKey: false, metaKey: false, ctrlKey: false };
  for (const id of ["a", "b"]) {
    routeSelectionClick(selection, id, click, { plainClickBehavior: "toggle" });
  }
  expect(selection.count).toBe(2);
  routeSelectionClick(selection, "a", click);
  expect(selection.selectedIdsArray).toEqual(["a"]);
});
