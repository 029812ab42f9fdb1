/*
 * Checks the texts and the enabled state of a listed automation against a hand-made panel. Each
 * case changes a few columns of one row that is enabled, due every minute and owned by the user
 * who looks at it. The automation finds that row through the panel by its id, as it would in the
 * app.
 */
import { expect, test } from "vitest";
import type { AutomationPanel } from "./automation-panel.ts";
import { type AutomationRow, ListedAutomation } from "./listed-automation.ts";
import { deviceTimezone } from "./timezones.ts";

/**
 * Taken once, so that the ages in the rows and the moment given to the label agree to the
 * millisecond.
 */
const now = Date.now();

/** In a space of Anna, Ben and Dora, whose address she is not told; Anna looks at it. */
function listed(values: Partial<AutomationRow>, takesWork = true): ListedAutomation {
  const row = {
    user_id: "anna",
    schedule_kind: "cron",
    schedule: "* * * * *",
    schedule_timezone: deviceTimezone(),
    enabled: 1,
    ...values,
  };
  // A member without an address still has a key here. That tells "another member" apart from an
  // owner who has left and is missing from the map.
  const members = new Map([
    ["anna", "anna@test.example"],
    ["ben", "ben@test.example"],
    ["dora", undefined],
  ]);
  const rowsById = new Map([["check", row]]);
  // Holds just what the tested getters read from a panel, hence the cast below.
  const panel = { members, rowsById, userId: "anna", takesWork: () => takesWork };
  return new ListedAutomation("check", panel as unknown as AutomationPanel);
}

const failed = { last_run_at: now - 60_000, last_error: "No luck.", consecutive_failures: 3 };
/**
 * Already past, so only the pause can explain why a one-off still needs something.
 */
const once = { schedule_kind: "once", run_at: now - 1 } as const;

// The parts that don't apply drop out: a disabled row that never ran has no "No runs yet", and a
// one-off paused by failures asks for a new time instead of giving their count.
test.each<[Partial<AutomationRow>, string]>([
  [{}, "Yours · Next run in less than 1m · No runs yet"],
  [{ user_id: "ben", enabled: 0 }, "Owner: ben@test.example · Disabled"],
  [{ user_id: "dora", enabled: 0 }, "Owner: another member · Disabled"],
  [{ user_id: "cleo" }, "Its owner has left the space · No runs yet"],
  [{ pause_kind: "question" }, "Yours · Waits for an answer"],
  [
    { ...failed, pause_kind: "failures" },
    "Yours · Paused after 3 failures · Last run 1m ago · Failed: No luck.",
  ],
  [
    { ...failed, ...once, pause_kind: "failures" },
    "Yours · Needs a new time · Last run 1m ago · Failed: No luck.",
  ],
])("%j reads %j", (values, text) => {
  expect(listed(values).statusLabel(now)).toBe(text);
});

test("none promises a run while its teammate is switched off", () => {
  const label = listed({}, false).statusLabel(now);
  expect(label).toBe("Yours · Its teammate is switched off · No runs yet");
});

// Waiting for an answer does not count as switched off, and neither does a one-off whose time has
// just passed. A pause after failures does.
test.each<[Partial<AutomationRow>, boolean]>([
  [{ pause_kind: "question" }, true],
  [{ ...once, pause_kind: "question" }, true],
  [{ ...once, run_at: now + 60_000 }, true],
  [{ ...once }, true],
  [{ pause_kind: "failures" }, false],
  [{ enabled: 0 }, false],
])("of %j it is %j that it goes on by itself", (values, isEnabled) => {
  expect(listed(values).isEnabled).toBe(isEnabled);
});

test("a time of another time zone names it", () => {
  // The zone is named only where it differs from the device's, so this case needs a device set to
  // another one.
  const label = listed({ schedule: "0 9 * * *", schedule_timezone: "Pacific/Apia" }).scheduleLabel;
  expect(label).toBe("Every day at 9:00 AM (Pacific/Apia)");
});
