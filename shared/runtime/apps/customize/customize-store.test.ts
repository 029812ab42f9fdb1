/*
 * Checks which section the page opens with and how the page and the settings displace each other.
 * In the first test two runtimes share one memory storage, so the section passes from one to the
 * next through storage alone. The tests that open or close the page decide the answer of
 * `requireAuth` themselves.
 */
import { expect, test, vi } from "vitest";
import { memoryStorage, testRuntime } from "../../testing.ts";

test.each([
  ["skills", "skills"],
  // They have no tab to be found by.
  ["apps", "connections"],
  ["nonsense", "connections"],
  [null, "connections"],
])("after the section %s, the next page opens %s", (last, first) => {
  const storage = memoryStorage();
  // Goes straight into storage, as a value that is no section at all; the null case stores
  // nothing.
  if (last === "nonsense") storage.set("tovane:customize-section", last);
  else if (last) testRuntime({}, { storage }).customize.setSection(last as "apps" | "skills");
  expect(testRuntime({}, { storage }).customize.activeSection).toBe(first);
});

test.each([
  ["connections", 1, "skills"],
  ["skills", 1, "connections"],
  ["connections", -1, "skills"],
  ["apps", 1, "connections"],
  ["apps", -1, "connections"],
] as const)("from %s, a step of %i leads to %s", (from, step, to) => {
  const { customize } = testRuntime();
  customize.setSection(from);
  // With two tabs, a step of -1 from "connections" gives (0 - 1 + 2) % 2 = 1, "skills". "apps" has
  // index -1, so +1 and -1 both give 0.
  customize.cycleSection(step);
  expect(customize.activeSection).toBe(to);
});

test("it takes the place of the settings, once someone is signed in", () => {
  let isIn = false;
  const { customize, settings } = testRuntime({ session: { requireAuth: () => isIn } });
  settings.open();
  customize.open("apps");
  expect([customize.isOpen, settings.isOpen]).toEqual([false, true]);
  isIn = true;
  customize.open("apps");
  expect([customize.isOpen, settings.isOpen]).toEqual([true, false]);
  settings.open();
  customize.open();
  expect(customize.activeSection).toBe("apps");
});

test("only while it is open does closing it end what is being connected", () => {
  const { customize, connections, panes } = testRuntime({ session: { requireAuth: () => true } });
  const end = vi.spyOn(connections, "close");
  panes.closeAppSurfaces();
  expect(end).not.toHaveBeenCalled();
  connections.openDetail("postbox");
  panes.closeAppSurfaces();
  expect([customize.isOpen, connections.selectedIntegrationId]).toEqual([false, null]);
  expect(end).toHaveBeenCalledOnce();
});
