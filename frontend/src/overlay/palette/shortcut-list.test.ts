/*
 * Checks the search and the state text of the shortcut panel, without drawing it.
 */
import { expect, test } from "vitest";
import { shortcutDebugText, shortcutMatchesQuery } from "./shortcut-list.ts";

// A blank query finds everything. `⇧[` occurs in neither the name nor the key, so only the signs
// can match it.
test.each([
  ["  ", true],
  [" PREVIOUS ", true],
  ["shift", true],
  ["⇧[", true],
  ["next", false],
])("%j finds a shortcut by its name, its key or its signs: %s", (query, isFound) => {
  expect(shortcutMatchesQuery({ key: "ctrl+shift+[", name: "Previous tab" }, query)).toBe(isFound);
});

test("tells the state of the keys as a text", () => {
  const text = shortcutDebugText({
    hasOverlay: true,
    layers: [{ id: "panels", keys: [], age: 3 }],
    activeScope: null,
    keys: [{ key: "ctrl+tab", count: 2, global: true, passthrough: true }],
  });
  // `ctrl+shift+tab` is not among the keys given, yet it is listed, with a count of 0.
  expect(text).toContain("layers: panels (3s)\nactiveScope: (none)\n");
  expect(text).toContain("  ctrl+tab: 2 global\n  ctrl+shift+tab: 0\n");
  expect(text).toMatch(/All keys \(1\):\n {2}ctrl\+tab: 2 global passthrough$/);
});
