/*
 * Runs the announcement stack on top of the preferences store and a fake database: a test answers
 * with a settings row, acts on cards, then reads the visible ids and the recorded dismissals. One
 * test follows a signed-in user, the other a signed-out one whose dismissals must not reach the
 * database.
 */
import { runInAction } from "mobx";
import { expect, test } from "vitest";
import type { Announcement } from "./announcements.ts";
import { AnnouncementsStore } from "./announcements-store.ts";
import { runtimeWithSettings } from "./testing.ts";

const card = { title: "", icon: "gift", kind: "whats_new", publishedAt: "2026-01-01" } as const;
const catalogue: Announcement[] = [
  { ...card, id: "old" },
  { ...card, id: "new", publishedAt: "2026-02-01" },
  { ...card, id: "start", kind: "get_started" },
  { ...card, id: "desktop", platforms: ["desktop"] },
];

function start() {
  const parts = runtimeWithSettings();
  const store = new AnnouncementsStore(parts.runtime, catalogue);
  store.init();
  return { ...parts, store, shown: () => store.activeCards.map(({ id }) => id) };
}

test("shows the platform's cards in order once the settings are there, and records dismissals", () => {
  const { runtime, store, shown, answer } = start();
  expect(store.hostVisible).toBe(false);
  // "gone" is in no catalogue entry, so the reaction from init prunes it; "desktop" is in the
  // catalogue and stays recorded.
  answer({ dismissed_announcements: '["gone","desktop"]' });
  expect(shown()).toEqual(["start", "new", "old"]);

  store.dismiss("unknown");
  // This action does not call its argument, so "old" is dismissed, while "new" below opens and
  // stays in the stack.
  store.clickCard("old", () => {});
  store.clickCard("new", (open) => open());
  expect([store.openCard?.id, shown()]).toEqual(["new", ["start", "new"]]);
  store.acknowledge();
  store.dismissAll();
  expect(runtime.userPreferences.dismissedAnnouncementIds).toEqual([
    "desktop",
    "old",
    "new",
    "start",
  ]);
  expect(store.hostVisible).toBe(false);
});

test("shows only news while signed out, and keeps dismissals in memory", () => {
  const { db, session, store, shown } = start();
  runInAction(() => Object.assign(session, { user: null, isLoggedInAsUser: false }));
  store.dismiss("new");
  expect(shown()).toEqual(["old"]);
  expect(db.insert).not.toHaveBeenCalled();
  // Closing empties the dismissals held in memory, which brings "new" back.
  store.close();
  expect(shown()).toEqual(["new", "old"]);
});
