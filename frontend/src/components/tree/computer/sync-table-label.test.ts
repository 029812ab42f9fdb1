/*
 * Checks one name from the list and one that is built by the fallback.
 */
import { expect, test } from "vitest";
import { syncTableLabel } from "./sync-table-label.ts";

test.each([
  ["drive_items", "Files"],
  ["browser_tabs", "Browser Tabs"],
])("calls the table %s %s", (table, label) => expect(syncTableLabel(table)).toBe(label));
