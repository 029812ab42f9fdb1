/*
 * Runs a `LiveApp` on rows and answers that the tests hand out, and checks what it shows between a
 * request and the news of its outcome. `tell` changes the runtime rows and `tellItem` the app's
 * own data, while `post` answers for the service whatever the verb, so patch and get requests land
 * in it too. Each test opens its own app through `openLiveApp`.
 */
import { observable, runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import type { FakeStores } from "../../../testing.ts";
import { openTestApp, uiRow } from "../testing.ts";
import { crashCardsOf } from "./crash-cards.ts";
import { releaseCardOf } from "./release-card.ts";

const liveRow = {
  ...uiRow,
  id: "live",
  mode: "production",
  fly_app_name: "ideas",
  desired_state: "running",
  observed_state: "running",
};

/**
 * The app counts as released by its deployed commit and as published by its time. Without the
 * time, `setPublic` would return before it sends anything.
 */
function openLiveApp(fakes: FakeStores = {}) {
  const item = { deployed_commit_hash: "abc", app_published_at: 1 };
  const opened = openTestApp({ item, rows: [liveRow], fakes });
  const error = vi.spyOn(opened.app.runtime.toast, "error");
  return { ...opened, error, live: opened.app.live };
}

test("a change shows at once, and is taken back with the reason when the service refuses it", async () => {
  const { error, live, post, tellItem } = openLiveApp();
  post.mockImplementation(async () => Response.json({ error: "No" }, { status: 500 }));
  const pausing = live.togglePause();
  expect([live.isPaused, live.isChangingPause]).toEqual([true, true]);
  await pausing;
  expect([live.isPaused, live.isChangingPause]).toEqual([false, false]);

  const opening = live.setPublic(true);
  // Dropped, because the first change is still being saved. That is why only two errors are
  // counted below: one of the pausing, one of `opening`.
  void live.setPublic(false);
  expect(live.isPublic).toBe(true);
  await opening;
  expect(live.isPublic).toBe(false);
  expect(error.mock.calls).toEqual([["No"], ["No"]]);

  post.mockResolvedValue({});
  await live.setPublic(true);
  expect(live.isPublic).toBe(true);
  // The first news ends the hold on the expected value, so the second one shows. Were the value
  // still held, `isPublic` would stay true.
  tellItem({ app_is_public: 1 });
  tellItem({ app_is_public: 0 });
  expect(live.isPublic).toBe(false);
});

test("whoever opens it in a browser is signed in there, or else asked for a code", async () => {
  const smartOpenUrl = vi.fn(async () => ({}));
  // With the tab hidden no health check is sent, which would use up one of the two answers meant
  // for opening.
  const { live, post } = openLiveApp({
    panes: { isTabShown: () => false, navigation: { smartOpenUrl } as never },
  });
  post.mockResolvedValueOnce({ token: "t" }).mockRejectedValueOnce(new Error("offline"));
  for (const count of [1, 2]) {
    live.open();
    await vi.waitFor(() => expect(smartOpenUrl).toHaveBeenCalledTimes(count));
  }
  const address = `${live.url}/`;
  expect(smartOpenUrl.mock.calls).toEqual([[`${address}?tovane_entrance=t`], [address]]);
});

test("the page is asked whether it answers when its state or its tab changes, not with each file", async () => {
  const view = observable({ isShown: true });
  const { live, post, tell } = openLiveApp({ panes: { isTabShown: () => view.isShown } });
  const show = (isShown: boolean) => runInAction(() => Object.assign(view, { isShown }));
  const answersNow = async (reachable: boolean, expectedChecks: number) => {
    await vi.waitFor(() => expect(live.isUnreachable).toBe(!reachable));
    const checks = post.mock.calls.filter(([path]) => path.endsWith("/check-deploy"));
    expect(checks).toHaveLength(expectedChecks);
    // The next answer is the opposite of this one, so the wait in the next call can't pass on the
    // old state.
    post.mockResolvedValue({ reachable: !reachable });
  };
  post.mockResolvedValue({ reachable: false });
  // These 98 rows differ only in `updated_at`, so the address to ask stays equal and one check is
  // sent.
  for (let file = 2; file < 100; file++) tell({ ...liveRow, updated_at: file });
  await answersNow(false, 1);
  show(false);
  show(true);
  await answersNow(true, 2);
  tell({ ...liveRow, desired_state: "stopped", observed_state: "stopped" });
  expect(live.isPaused).toBe(true);
  tell({ ...liveRow, observed_state: "starting" });
  expect(live.isPaused).toBe(false);
  tell(liveRow);
  await answersNow(false, 3);
});

test("a process that has crashed is told of, also once it runs again", () => {
  const { app, tell } = openLiveApp();
  const error = { message: "Code 3", last_log_lines: "Error: No luck\n", crashed_at: null };
  const process = { ...liveRow, id: "sync", component_type: "process", component_name: "Sync" };
  const tellState = (observed_state: string, updated_at: number) =>
    tell(liveRow, {
      ...process,
      observed_state,
      updated_at,
      error_detail: JSON.stringify(error),
    });
  tellState("error", 2);
  expect(releaseCardOf(app)).toMatchObject({ title: "Live", tone: "orange" });
  const card = { id: "sync", title: "Sync has crashed", detail: "Code 3" };
  expect(crashCardsOf(app)).toMatchObject([{ ...card, lastLines: "Error: No luck" }]);
  // The card of the crash stays, but it counts as running now, so the tone goes back to green.
  tellState("running", 3);
  expect(releaseCardOf(app)).toMatchObject({ title: "Live", tone: "green" });
  expect(crashCardsOf(app)).toMatchObject([{ title: "Sync was started again" }]);
});
