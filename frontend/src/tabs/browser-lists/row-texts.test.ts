/*
 * Checks the status line of a download in its different states, and the switch from a time to a
 * day in the last-seen text.
 */
import { expect, test } from "vitest";
import { downloadStatus, lastSeenText } from "./row-texts.ts";

/**
 * Months count from 0, so this is 3 May, 09:05 in local time.
 */
const startedAt = new Date(2026, 4, 3, 9, 5).getTime();

test("a download tells how far it is, and then its size and its time", () => {
  // The replace drops the AM that a 12-hour locale adds.
  const status = (state: Parameters<typeof downloadStatus>[0]["state"], got: number, of: number) =>
    downloadStatus({ state, receivedBytes: got, totalBytes: of, startedAt }).replace(/ AM$/, "");
  expect([
    status("in_progress", 1536, 4096),
    status("in_progress", 1536, 0),
    status("completed", 900, 900),
    status("completed", 900, 0),
    status("interrupted", 900, 4096),
  ]).toEqual(["38% — 1.5 KB / 4.0 KB", "0% — ", "900 B · 09:05", " · 09:05", "Interrupted"]);
});

test("a site was seen at a time today, and before that on a day", () => {
  // The second moment is less than 15 hours after the start, but on another date.
  const [evening, nextDay] = [new Date(2026, 4, 3, 23), new Date(2026, 4, 4, 0, 1)].map(Number);
  expect(lastSeenText(startedAt, evening)).toMatch(/^9:05/);
  expect(lastSeenText(startedAt, nextDay)).toBe("May 3");
});
