/*
 * Checks how the drive selection moves by arrow keys, extends ranges and recovers when its rows
 * vanish, against a plain list of keys instead of a real tree.
 */
import { expect, test } from "vitest";
import { DriveSelection } from "./drive-selection.ts";

const plain = { shiftKey: false, metaKey: false, ctrlKey: false };

function selectionOf(...names: string[]) {
  // A lowercase start makes a file of one container; other names stay bare keys.
  const keys = names.map((name) => (/^[a-z]/.test(name) ? `fs:files:${name}` : name));
  const selection = new DriveSelection(() => keys);
  const shown = () =>
    selection.selectedIdsArray.map((key) => key.replace("fs:files:", "")).join(" ");
  return { keys, selection, shown };
}

test("the arrow keys go on from the last row, with Shift from the first one that was selected", () => {
  const { selection, shown } = selectionOf("a", "b", "c", "d", "e");
  const press = (...steps: (1 | -1)[]) => {
    for (const step of steps) selection.moveCursor(step, true);
    return shown();
  };
  selection.moveCursor(1);
  selection.moveCursor(1);
  expect(shown()).toBe("b");
  expect(press(1, 1, 1, 1)).toBe("b c d e");
  // b stays the anchor: going back from e shrinks the range to c, and two steps more carry it past
  // b to a.
  expect(press(-1, -1)).toBe("b c");
  expect(press(-1, -1)).toBe("a b");
  selection.moveCursor(-1);
  expect(shown()).toBe("a");
});

test("a range has the files of one container, or items", () => {
  const { selection, shown } = selectionOf("Docs", "Files", "a", "b", "__load-more:", "Work");
  selection.select("Docs");
  selection.handleClick("Work", { ...plain, shiftKey: true });
  expect(shown()).toBe("Docs Files Work");
  selection.handleClick("fs:files:b", { ...plain, shiftKey: true });
  expect(shown()).toBe("b");
});

test("when the selected rows are gone, the keys go on from their place", () => {
  const { keys, selection, shown } = selectionOf("a", "b", "c", "d");
  selection.select("fs:files:b");
  // The selection reads this same array, so its cursor key is no longer found; the remembered
  // index 1 now holds c.
  keys.splice(1, 1);
  selection.moveCursor(1);
  expect(shown()).toBe("c");
});
