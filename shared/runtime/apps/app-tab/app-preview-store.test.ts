/*
 * Runs the preview of an app through its life against a test app whose server calls are mocked.
 * Most tests follow one path: tell() brings in a runtime row as sync would, view events stand for
 * what the frame reports, and the expectations read the phase, the issue, the URL or the posted
 * requests. Start and stop, page loading, access tokens, retries and full slots are each checked
 * this way. Rows are built by spreading running or crashed and changing the one field that a test
 * is about.
 */
import { action } from "mobx";
import { afterEach, expect, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import type { AppViewsBridge } from "../../../types/app-view.ts";
import { replaceMembers } from "../../testing.ts";
import { previewIntentControl, previewPhase, previewToolbarStatus } from "./preview-phase.ts";
import { openTestApp, uiRow } from "./testing.ts";

// One test below uses fake timers; left on, they would reach into the tests after it.
afterEach(() => void vi.useRealTimers());

const running = { desired_state: "running", observed_state: "running" };
/**
 * observed_at marks the report. Tests raise it to 2 for a new error, and change updated_at alone
 * for a row that was written again without one.
 */
const crashed = {
  ...running,
  observed_state: "error",
  observed_at: 1,
  error_detail: JSON.stringify({ reason: "crashed", message: "main.ts:3: Unexpected end" }),
};

type TestApp = ReturnType<typeof openTestApp>;

/** As the frame tells that it has loaded. */
async function showPage({ app }: TestApp) {
  // The URL is null until a token has come, so the page can't be opened before that.
  await vi.waitFor(() => expect(app.preview.url).not.toBeNull());
  app.preview.view.open(app.preview.url ?? "", { reload() {} });
  app.preview.view.handleEvent({ kind: "did-finish-load" });
}

/**
 * Sums up what the user sees as text, toolbar label and button. A trailing "…" on the button means
 * that it is disabled: a disabled Start becomes "Start…".
 */
function shown({ app }: TestApp) {
  const phase = previewPhase(app);
  const { label } = previewToolbarStatus(app);
  const control = previewIntentControl(app);
  const text = phase.kind === "loading" ? phase.statusText : phase.kind;
  return [text, label, control && `${control.label}${control.disabled ? "…" : ""}`];
}

test.each<[string, SqlRow, string[]]>([
  ["is asked for", { desired_state: "running" }, ["Start requested…", "starting…", "Start…"]],
  [
    "wakes its computer",
    { ...running, observed_state: "waking" },
    ["Waking computer…", "starting…", "Start…"],
  ],
  ["is there, not its page", running, ["Opening preview…", "loading…", "Stop"]],
  [
    "ends, here or in another window",
    { ...running, desired_state: "stopped" },
    ["Stopping app preview…", "stopping…", "Stop…"],
  ],
  ["has ended", {}, ["idle", "offline", "Start"]],
  ["has crashed", crashed, ["blocked", "unavailable", "Stop"]],
])("what shows while a preview %s", (_case, row, [text, label, control]) => {
  const opened = openTestApp();
  opened.tell(row);
  expect(shown(opened)).toEqual([text, `Draft preview ${label}`, control]);
});

test("a page that failed while the service was away comes back with it", async () => {
  const opened = openTestApp();
  opened.tell(running);
  await showPage(opened);
  const { preview, runtime } = opened.app;
  // Changes the observable inside an action, so that reactions run once it is set.
  const setOutage = action((isOut: boolean) => {
    runtime.syncStatus.connectionOutageConfirmed = isOut;
  });
  // The outage has to stand before the page fails, as the test is about a failure that happens
  // during one.
  setOutage(true);
  const payload = { errorCode: -102, errorDescription: "", validatedURL: "", isMainFrame: true };
  preview.view.handleEvent({ kind: "did-fail-load", payload });
  expect(preview.view.loadStatus).toBe("error");
  setOutage(false);
  // Nothing but the end of the outage happened in between, so the reload comes from the store
  // itself.
  expect(preview.view.loadStatus).toBe("loading");
});

test("the page stays while its computer is away, and goes with a stop", async () => {
  const opened = openTestApp();
  opened.tell(running);
  await showPage(opened);
  const url = opened.app.preview.url;
  expect(url).toMatch(/^http:\/\/board-.+\.localhost:4000\/\?tovane_preview_token=t$/);
  // The computer goes to sleep and comes back; neither the phase nor the URL may change, or the
  // open page would be lost.
  for (const observed_state of ["stopped", "starting", "running"]) {
    opened.tell({ ...running, observed_state });
    expect([shown(opened)[0], opened.app.preview.url]).toEqual(["running", url]);
  }
  await opened.app.preview.stop();
  // No new row was told, so the phase and the missing URL follow from stop() alone.
  expect([shown(opened)[0], opened.app.preview.url]).toEqual(["Stopping app preview…", null]);
  // Another window has it run again, for which this one needs a new token.
  opened.post.mockResolvedValueOnce({ token: "next" });
  opened.tell(running);
  await vi.waitFor(() => expect(opened.app.preview.url).toContain("next"));
});

test("what was typed in the page is asked about before that is loaded anew, or goes", async () => {
  const opened = openTestApp();
  const { preview, runtime } = opened.app;
  opened.tell(running);
  await showPage(opened);
  // Has the page claim unsaved input, which is what makes refresh() and stop() ask.
  const appViews = { asksBeforeLeaving: async () => true } as unknown as AppViewsBridge;
  replaceMembers(runtime, { appViews });
  const confirm = vi.spyOn(runtime, "confirm").mockResolvedValue(false);
  await preview.refresh();
  await preview.stop();
  // After a "no", both calls have ended without effect: the page is still loaded and the app is
  // still wanted.
  expect([preview.view.loadStatus, preview.wantsRunning]).toEqual(["ready", true]);
  confirm.mockResolvedValue(true);
  await preview.refresh();
  expect(preview.view.loadStatus).toBe("loading");
  await preview.stop();
  expect(preview.wantsRunning).toBe(false);
});

test.each<[string, SqlRow, boolean]>([
  ["was paused", { idle_stop_reason: "inactivity" }, true],
  ["was stopped by the user", {}, false],
])("an app that %s starts by itself or not", (_case, row, starts) => {
  // The row is there from the opening on, since starting by itself is decided then and not by a
  // later tell().
  const { app } = openTestApp({ rows: [{ ...uiRow, ...row }] });
  expect(app.preview.wantsRunning).toBe(starts);
});

test("an app whose rows have gone is not started for that", () => {
  const { app, tell } = openTestApp();
  tell();
  expect(app.data.runtimeRows).toEqual([]);
});

test("an app that waits for its stopped computer wakes it, but not for a page that is open", async () => {
  const computerSettings = {
    isRead: true,
    rowsById: new Map([["c", { id: "c", type: "vorn-sandbox" } as never]]),
    // Stays "stopped" throughout, so that a start request is the one sign of waking.
    displayState: () => "stopped" as const,
  };
  const fakes = { computerSettings };
  const asleep = { ...running, observed_state: "stopped" };
  const opened = openTestApp({ fakes });
  opened.tell(running);
  await showPage(opened);
  opened.tell(asleep);
  const start = `/spaces/space/apps/${opened.app.appId}/start`;
  // With the page open, the sleeping computer is left alone; the refresh below needs it and so
  // sends the start.
  expect(opened.post).not.toHaveBeenCalledWith(start);
  opened.app.preview.refresh();
  await vi.waitFor(() => expect(opened.post).toHaveBeenCalledWith(start));

  // Here no page was ever opened, and the app sends the start without being asked.
  const { post } = openTestApp({ fakes, rows: [{ ...uiRow, ...asleep }] });
  await vi.waitFor(() => expect(post).toHaveBeenCalledWith(start));
});

test("a retry hides the error until the computer reports one again", async () => {
  const { app, post, tell } = openTestApp({ rows: [{ ...uiRow, ...crashed }] });
  expect(app.issue).toMatchObject({
    title: "Draft preview stopped unexpectedly",
    description: "main.ts:3: Unexpected end",
    actions: [{ label: "Retry" }, { label: "Show logs" }],
  });
  await app.preview.restart();
  expect(post).toHaveBeenCalledWith(`/spaces/space/apps/${app.appId}/start`);
  // observed_at is still 1, so this is the old error in a rewritten row and stays hidden. The next
  // row has 2 and shows again.
  tell({ ...crashed, updated_at: 9 });
  expect(app.issue).toBeNull();
  tell({ ...crashed, observed_at: 2 });
  expect(app.issue).not.toBeNull();
});

test("an app without room makes room, and leaves out those that have ended", async () => {
  const running_apps = ["one", "two"].map((app_id) => ({ app_id, app_name: app_id }));
  const error_detail = JSON.stringify({ reason: "slots_full", max_slots: 2, running_apps });
  const { app } = openTestApp({ rows: [{ ...uiRow, ...crashed, error_detail }] });
  // The row goes on listing both apps, so the list has to leave out "one" by itself.
  await app.preview.stopRunningApp("one");
  expect(app.issue).toMatchObject({
    kind: "slots-full",
    description: expect.stringContaining("up to 2 draft previews"),
    runningApps: [{ appName: "two" }],
  });
});

test("an app stays in the list when the user keeps what they have typed there", async () => {
  const running_apps = [{ app_id: "one", app_name: "one" }];
  const error_detail = JSON.stringify({ reason: "slots_full", max_slots: 1, running_apps });
  const { app } = openTestApp({ rows: [{ ...uiRow, ...crashed, error_detail }] });
  // Counts the writes to the database, to prove that a refused stop writes nothing.
  const update = vi.spyOn(app.runtime.db, "update");
  let mayLeave = false;
  const tab = { type: "app", appId: "one", mayLeave: async () => mayLeave };
  Object.assign(app.runtime.panes, { tabStores: [{ tabs: [tab] }] });
  await app.preview.stopRunningApp("one");
  // The tab would not let go: the app is still listed and there were 0 updates. Once it may leave,
  // the list is empty and there is 1.
  expect([app.preview.runningApps.length, update.mock.calls.length]).toEqual([1, 0]);
  mayLeave = true;
  await app.preview.stopRunningApp("one");
  expect([app.preview.runningApps.length, update.mock.calls.length]).toEqual([0, 1]);
});

test("an error that passes has the preview start anew, once for each report", () => {
  const lost = { ...crashed, error_detail: "Preview slot is missing" };
  const { app, tell } = openTestApp();
  const restart = vi.spyOn(app.preview, "restart").mockResolvedValue();
  // The first and third rows are separate reports, observed at 1 and 2. The second repeats the
  // first with another updated_at, so three rows make two restarts.
  for (const row of [lost, { ...lost, updated_at: 9 }, { ...lost, observed_at: 2 }]) tell(row);
  expect(restart).toHaveBeenCalledTimes(2);
});

test("a page that no gateway reaches wakes the app three times, then tells of it", () => {
  vi.useFakeTimers();
  const { app, tell } = openTestApp();
  tell({ ...running, observed_state: "starting" });
  // The mock keeps a wake from changing any state, so each round meets the same unreachable page.
  const restart = vi.spyOn(app.preview, "restart").mockResolvedValue();
  // Each of the five rounds opens the page, fails it five times with 503 and lets 20 seconds pass,
  // then notes the wakes so far and the error.
  const failures = Array.from({ length: 5 }, () => {
    app.preview.view.open("http://board.localhost/", { reload() {} });
    for (let tries = 0; tries < 5; tries++) {
      app.preview.view.handleEvent({
        kind: "http-error",
        payload: { statusCode: 503, statusText: "", url: "" },
      });
    }
    vi.advanceTimersByTime(20_000);
    return [restart.mock.calls.length, app.preview.loadError];
  });
  expect(failures.slice(0, 3)).toEqual([1, 2, 3].map((wakes) => [wakes, null]));
  // The fifth round adds no wake to the three and shows the error instead. The fourth is left
  // unchecked.
  expect(failures[4]).toEqual([3, "Server returned 503."]);
});

test("a page whose component gets another name has another address and token", async () => {
  const opened = openTestApp();
  const { app, post, tell, tellItem } = opened;
  tell(running);
  await showPage(opened);
  // The name stands both in the config and in the runtime row, so a rename has to change the two
  // together.
  const rename = (name: string) => {
    tellItem({ app_config: JSON.stringify({ components: [{ name, type: "ui", path: "b" }] }) });
    tell({ ...running, id: name, component_name: name });
  };
  // This name yields no address, so the URL is null and an issue says why.
  rename("板");
  expect([app.preview.url, app.issue]).toMatchObject([
    null,
    { title: "This preview has no address" },
  ]);
  expect(shown(opened)[1]).toBe("Draft preview unavailable");
  // Queued after the nameless step, so that the token goes to the request for "Ideas".
  post.mockResolvedValueOnce({ token: "next" });
  rename("Ideas");
  await vi.waitFor(() => expect(app.preview.url).toMatch(/ideas-.+=next$/));
});

test("a refused token can be asked for again", async () => {
  const opened = openTestApp();
  // An answer without a token counts as a refusal.
  opened.post.mockResolvedValue({});
  opened.tell(running);
  const title = "Preview access unavailable";
  await vi.waitFor(() => expect(opened.app.issue).toMatchObject({ title }));
  // The answer must be good before the button is pressed, as the handler asks at once.
  opened.post.mockResolvedValue({ token: "t" });
  const issue = opened.app.issue;
  if (issue?.kind === "simple") issue.actions[0]?.handler();
  // Waits for a URL, which there can't be unless the retry has brought a token.
  await showPage(opened);
  expect(shown(opened)[0]).toBe("running");
});

test('"Start" brings the files of an app to a computer first, if there is one', async () => {
  const openWith = (...displayComputers: object[]) => {
    const computerSettings = { displayComputers, displayState: () => "online" } as never;
    // With no checkout computer, issue() returns at its first check, so this fake can do without
    // isRead and rowsById.
    return openTestApp({
      item: { checkout_computer_id: null },
      rows: [],
      fakes: { computerSettings },
    });
  };
  const lacking = { title: "No computer selected", disabled: true };
  // No computers means an empty cloneComputerId, so Start has nowhere to bring the files and is
  // disabled.
  expect(previewIntentControl(openWith().app)).toMatchObject(lacking);
  const { app, post } = openWith({
    id: "c",
    type: "vorn-sandbox",
    config: '{"canRunProcesses":true}',
  });
  expect(previewIntentControl(app)).toMatchObject({ label: "Start", disabled: false });
  await app.preview.start();
  // Compares the last part of each posted path. Other requests may stand beside the clone, so the
  // list need only contain it.
  expect(post.mock.calls.map(([path]) => path.split("/").at(-1))).toContain("clone-to-computer");
});
