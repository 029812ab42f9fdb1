import { runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testRuntime } from "../../testing.ts";
import { BrowserRows } from "./browser-rows.ts";
import type { PageView } from "./page-view.ts";
import { WebPage } from "./web-page.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a title that blinks is told once a minute, and the last one of it", async ({
  onTestFinished,
}) => {
  const told: unknown[] = [];
  const update = async (_: string, { title }: Record<string, unknown>) => {
    told.push(title);
    return { rowsAffected: 1 };
  };
  const db = { update, getAll: async () => [{ id: "known" }], delete: async () => {} };
  const runtime = testRuntime({ computer: { deviceComputerId: "here" }, db } as never);
  const page = new WebPage({ url: "https://chat.test/", title: "0" });
  const place = { sessionId: "session", profileId: "profile", spaceId: "space" };
  const view = { browserTabId: "tab", page, place } as unknown as PageView;
  const rows = new BrowserRows(runtime, "window", async () => ["window"]);
  onTestFinished(rows.follow(() => [view]));
  const show = async (changes: Partial<WebPage>, ms = 1000) => {
    runInAction(() => Object.assign(page, changes));
    await vi.advanceTimersByTimeAsync(ms);
  };
  await show({ isLive: true });
  for (let second = 1; second < 150; second++) await show({ title: String(second) });
  expect(told).toEqual(["0", "1", "2", "3", "63", "123"]);
  // The first one after a quiet hour is told at once, and so is each new address.
  await show({ title: "quiet" }, 3_600_000);
  await show({ title: "Anna" });
  await show({ url: "https://chat.test/ben", title: "Ben" });
  expect(told.slice(-3)).toEqual(["quiet", "Anna", "Ben"]);
});
