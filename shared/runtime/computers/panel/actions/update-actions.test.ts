/*
 * Checks what the user is told when an update is checked for, downloaded or installed, and how
 * long the answer stands in for the computer's own row. Each case sends one request to a test
 * panel whose service answers with a fixed state, then compares the toasts in order.
 */
import { expect, test } from "vitest";
import { openTestPanel } from "../testing.ts";

/**
 * Expected both when a check answers with the bare "Unknown error" and when it names a phase that
 * the code does not know.
 */
const failed = "Tovane could not check for updates. Try again later.";

// The toasts depend on the request and the answer together. The last case asks for a check with
// `canCheck` false while the update is already downloaded, and gets a restart.
test.each([
  {
    request: { action: "check", kind: "tovane", canCheck: true },
    state: { phase: "downloading" },
    toasts: ["info: Checking Blue for updates…", "success: Blue is already up to date"],
  },
  {
    request: { action: "check", kind: "daemon", canCheck: true },
    state: { phase: "available", availableVersion: "7.2" },
    toasts: ["info: Checking daemon version…", "success: Daemon v7.2 is available"],
  },
  {
    request: { action: "check", kind: "tovane", canCheck: true },
    state: { phase: "error", error: "Unknown error" },
    toasts: ["info: Checking Blue for updates…", `error: ${failed}`],
  },
  {
    request: { action: "check", kind: "daemon", canCheck: true },
    state: { phase: "of a newer version" },
    toasts: ["info: Checking daemon version…", `error: ${failed}`],
  },
  {
    request: { action: "download", kind: "tovane", canCheck: true },
    state: undefined,
    toasts: ["info: Downloading update for Blue…", "error: Update failed: Unknown error"],
  },
  {
    request: { action: "check", kind: "tovane", canCheck: false },
    state: { phase: "downloaded" },
    toasts: [
      "info: Restarting Blue to install update…",
      "info: Blue will restart when active work finishes",
    ],
  },
] as const)("$request with the answer $state tells $toasts", async ({ request, state, toasts }) => {
  // An undefined state leaves the result empty, which the download case expects to be told as a
  // failure.
  const opened = await openTestPanel(() => ({ result: { state } }));
  await opened.panel.actions.updates.runUpdatePrimaryAction("c", "Blue", request);
  expect(opened.toasts).toEqual(toasts);
  // The mark of a running request has to be gone after failures too, not just after success.
  expect(opened.panel.recordOf("c").updateRequest).toBeNull();
});

test("the answer holds until the computer's row is as new", async () => {
  const state = { phase: "downloading", lastChangedAt: 100 };
  const { changeRow, panel } = await openTestPanel(() => ({ result: { state } }));
  const request = { action: "download", kind: "daemon", canCheck: true } as const;
  await panel.actions.updates.runUpdatePrimaryAction("c", "Blue", request);
  // The answer carries 100. A row at 99 is older, so "downloading" from the answer still holds. At
  // 100 the row has caught up and the answer is dropped. The second 99 shows that it is dropped
  // for good: an older row does not bring it back.
  const phases = [99, 100, 99].map((lastChangedAt) => {
    changeRow({ update_state: JSON.stringify({ phase: "available", lastChangedAt }) });
    return panel.recordOf("c").updateState?.phase;
  });
  expect(phases).toEqual(["downloading", undefined, undefined]);
});
