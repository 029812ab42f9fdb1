import { expect, test } from "vitest";
import { browserTabIdForChromeTabId, chromeTabIdFor } from "./chrome-tab-id.ts";

test("a tab keeps its number, and no other tab gets it", () => {
  expect(chromeTabIdFor("abc")).toBe(440920331);
  expect(chromeTabIdFor("a")).toBe(1678518573);
  expect(browserTabIdForChromeTabId(440920331)).toBe("abc");
  expect(browserTabIdForChromeTabId(440920332)).toBeUndefined();

  // Both texts have the same hash.
  const [first, second] = ["costarring", "liquid"].map(chromeTabIdFor) as [number, number];
  expect(second).toBe(first + 1);
  expect(chromeTabIdFor("liquid")).toBe(second);
});
