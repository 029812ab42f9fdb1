/*
 * Runs `clickVersionRow` on a test panel whose computer "c" has a daemon update on offer. It
 * compares the rows reported before and after, then provokes each of the three errors.
 */
import { expect, test } from "vitest";
import { openTestPanel } from "../../computers/panel/testing.ts";
import { clickVersionRow } from "./click-version-row.ts";

test("updates a computer as its button does, and tells what has changed", async () => {
  const state = { phase: "available", kind: "daemon", availableVersion: "7.2" };
  const { changeRow, panel, requests, runtime } = await openTestPanel(() => ({
    result: { state },
  }));
  changeRow({ current_app_version: "7.0", current_daemon_version: "7.1" });
  // The action "check" is given here, so it is used in place of the one that the row offers.
  const { before, after } = await clickVersionRow(runtime, "c", "daemon", "check");
  const detailIn = (report: typeof after) =>
    report?.rows.find(({ id }) => id === "daemon-version")?.detail;
  expect([detailIn(before), detailIn(after)]).toEqual([
    "Daemon v7.1",
    "Daemon v7.1 · v7.2 available",
  ]);
  // The click makes one request; describing the rows before and after adds none.
  expect(requests).toHaveLength(1);

  const click = (id: string, row: "app" | "daemon") => clickVersionRow(runtime, id, row);
  await expect(click("d", "app")).rejects.toThrow("Computer d is not visible in settings");
  // One update at a time.
  await expect(click("c", "app")).rejects.toThrow("app-version has no update action");
  // An update that is already requested for the daemon disables its button, which gives the third
  // error.
  panel.recordOf("c").updateRequest = { action: "apply", kind: "daemon" };
  await expect(click("c", "daemon")).rejects.toThrow("daemon-version update action is disabled");
});
