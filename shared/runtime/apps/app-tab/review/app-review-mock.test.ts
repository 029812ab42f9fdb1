/*
 * Opens an app's tab on a test runtime and checks what happens while a sample stands in for the
 * app: actions leave a text in lastAction and write nothing, and the app itself comes back
 * unchanged. openTab opens the app first and the review after it; a test picks its sample through
 * the saved mockMode or later through setMode.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { testRuntime } from "../../../testing.ts";
import { AppTab } from "../app-tab.ts";
import { OpenApp } from "../open-app.ts";
import { AppReviewMock } from "./app-review-mock.ts";
import { reviewOptions } from "./review-scenarios.ts";
import { sampleLog } from "./sample-release.ts";

const config = { type: "app", spaceId: "s", appId: "a", appName: "Ideas" } as const;

function openTab(mockMode?: string) {
  const write = vi.fn();
  // No rows ever arrive, and the inner function stands for the disposer. Insert and update share
  // one spy, so a single check at the end covers both.
  const db = { watchQuery: () => () => {}, insert: write, update: write };
  const tab = new AppTab("t", { ...config, mockMode }, testRuntime({ db }));
  tab.open(OpenApp);
  tab.openReview(AppReviewMock);
  return { tab, review: tab.review as AppReviewMock, write };
}

test("whatever is done to a sample is only told of", async () => {
  const { tab, review, write } = openTab("running");
  const sample = tab.shownApp;
  expect([tab.config.mockMode, sample?.phase.kind]).toEqual(["running", "running"]);
  await sample?.preview.stop();
  expect(review.lastAction).toBe("Simulated: Stop draft preview");
  sample?.processCard("Transaction sync").openLog();
  expect(review.lastAction).toBe("Disabled in review mode: View logs");
  // The options begin with the real mode, so the tab's actions also run once without a sample.
  for (const { value } of reviewOptions()) {
    review.setMode(value);
    const issue = tab.shownApp?.issue;
    if (issue?.kind === "simple") for (const { handler } of issue.actions) handler();
    for (const { onSelect } of tab.actions) onSelect?.();
  }
  expect(write).not.toHaveBeenCalled();
});

test.each([
  ["saving", "Saving…"],
  ["publishing", "Publishing…"],
  ["dirty", "Unsaved changes | Save"],
  ["ready", "Publish"],
  ["draft-error", "Commit failed | Retry"],
  ["publish-error", "Deploy failed | Retry"],
  ["production", "Open"],
])("the sample %s shows in the toolbar: %s", (id, expected) => {
  // A bar without a status gives its label alone, as in "Publish"; with one, the two are joined,
  // as in "Unsaved changes | Save".
  const { bar } = openTab(id).tab.shownApp?.draft ?? {};
  expect([bar?.status?.text, bar?.action.label].filter(Boolean).join(" | ")).toBe(expected);
});

test("the app itself comes back as it was, and another app has no sample in its place", () => {
  const { tab, review } = openTab();
  const { content } = tab;
  review.setMode("no-ui");
  expect([tab.viewMode, tab.content]).toEqual(["manage", content]);
  // The throw comes before anything is set, so the sample chosen earlier must still be there.
  expect(() => review.setMode("?")).toThrow("Unknown Build review state: ?");
  expect(tab.mockMode).toBe("no-ui");
  review.setMode("real");
  expect([tab.shownApp, tab.viewMode, tab.config.mockMode]).toEqual([
    content,
    "preview",
    undefined,
  ]);
  // Puts up a sample again, so that the change of app has one to clear.
  review.setMode("idle");
  tab.setApp("b", "Plans");
  expect([tab.mockMode, tab.shownApp]).toEqual([null, tab.content]);
});

test("a saved state that this version does not know gives way to the app", () => {
  const { tab } = openTab("of-another-version");
  expect([tab.mockMode, tab.shownApp]).toEqual([null, tab.content]);
});

test("a sample stays as it was made, and its releases have logs", async () => {
  // Comes before the tab is opened, so that timers started by the sample are fake as well.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const sample = openTab("production").tab.shownApp;
  await sample?.live.setPublic(true);
  // Anything due within a minute that would undo the change runs here.
  vi.advanceTimersByTime(60_000);
  expect(sample?.live.isPublic).toBe(true);
  // Skips the newest release; the log of the one before it must end with that release's own error.
  const [, failed] = sample?.releases.jobs ?? [];
  expect(sampleLog(failed?.id ?? "").at(-1)).toMatchObject({
    message: failed?.error,
    stream: "stderr",
  });
});
