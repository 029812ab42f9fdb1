/*
 * Checks which state, text and button the draft of an app shows, and how saving and publishing
 * move it along. openDraft opens a test app whose repository has nothing uncommitted. From then on
 * tellItem and tellJobs play the rows that arrive, and post plays the answer of the service. An
 * answer alone doesn't finish a save or a release: the rows have to confirm it, so the order of
 * these calls is what the longer tests are about.
 */
import { expect, test, vi } from "vitest";
import type { SqlRow } from "../../../../sync/engine.ts";
import { openTestApp } from "../testing.ts";

const repository = { app_repo_id: "r", uncommitted_count: 0 };
const published = { published_commit_hash: "abc" };
/**
 * Bears the same hash as published, which ties the release to what is published.
 */
const job = { id: "j", published_commit_hash: "abc" };

function openDraft(item: SqlRow = {}, jobs: SqlRow[] = []) {
  const toast = { error: vi.fn() };
  const opened = openTestApp({ item: { ...repository, ...item }, fakes: { toast } });
  opened.tellJobs(jobs);
  const { draft } = opened.app;
  // Parts that are missing drop out, so "ready-to-publish | Publish" is a state and a button
  // without a status text, while "waiting-to-release | Publishing…" is a state and a status
  // without a button.
  const shown = () => {
    const { action, status } = draft.bar ?? {};
    return [draft.state.kind, status?.text, action?.label].filter(Boolean).join(" | ");
  };
  return { ...opened, draft, shown, toast };
}

// Several cases fulfil two conditions to pin which one wins: a missing repository hides unsaved
// changes, a merge goes before them, and commits to pull go before commits to push. A file marked
// "UU" makes a merge even without a git operation. Of a release error, the first line that isn't
// blank is shown, trimmed.
test.each<[string, SqlRow, SqlRow[]]>([
  ["hidden", { app_repo_status: "missing", uncommitted_count: 1 }, []],
  ["clean", { commit_hash: null }, []],
  ["unsaved | Unsaved changes | Save", { ...published, uncommitted_count: 1 }, []],
  ["merging | Merge in progress | Resolve", { git_operation: "merge", uncommitted_count: 1 }, []],
  ["merging | A rebase is under way | Resolve", { git_operation: "rebase" }, []],
  [
    "merging | 1 file has conflicts | Resolve",
    { uncommitted_count: 1, uncommitted_files: JSON.stringify([{ s: "UU", p: "a.ts", c: 1 }]) },
    [],
  ],
  [
    "behind | 1 commit to pull, 2 commits to push | Pull",
    { commits_ahead: 2, commits_behind: 1 },
    [],
  ],
  ["unpushed | 2 commits to push | Push", { ...published, commits_ahead: 2 }, []],
  ["ready-to-publish | Publish", { published_commit_hash: "older" }, []],
  ["waiting-to-release | Publishing…", published, [{ ...job, status: "queued" }]],
  ["releasing | Publishing… | View log", published, [{ ...job, status: "running" }]],
  ["published-not-released | Publish", published, [{ ...job, status: "cancelled" }]],
  [
    "release-failed | main.ts:3: No name | Retry",
    { ...published, deployed_commit_hash: "older" },
    [{ ...job, status: "failed", error: "\n main.ts:3: No name\nmore" }],
  ],
  // It has failed for what was published before.
  [
    "ready-to-publish | Publish",
    { published_commit_hash: "older" },
    [{ ...job, published_commit_hash: "older", status: "failed", error: "No name" }],
  ],
  // Its page has no address yet.
  [
    "released | Publishing…",
    { ...published, deployed_commit_hash: "abc" },
    [{ ...job, status: "succeeded" }],
  ],
  ["released", { ...published, app_config: JSON.stringify({ components: [] }) }, []],
])("from its rows, an app is %s", (expected, item, jobs) => {
  expect(openDraft(item, jobs).shown()).toBe(expected);
});

test("a save goes on until the rows tell of the commit, and its failure ends with the next one", async () => {
  const { draft, post, shown, tellItem, toast } = openDraft({ uncommitted_count: 2 });
  post.mockRejectedValueOnce(new Error("hook declined\nby the server"));
  await draft.save();
  expect(toast.error).toHaveBeenCalledOnce();
  expect(shown()).toBe("unsaved | hook declined | Retry");
  // A new commit ends the failure, whoever made it. The changes themselves are still unsaved.
  tellItem({ commit_hash: "of a colleague" });
  expect(shown()).toBe("unsaved | Unsaved changes | Save");

  // Not awaited yet, because the save settles only after the rows below have told of the commit.
  // The poll waits for two posts since the refused one counts as well.
  const saved = draft.save();
  await expect.poll(() => post.mock.calls.length).toBe(2);
  expect([shown(), draft.isWorking]).toEqual(["saving | Saving…", true]);
  // No uncommitted files is not enough; the save goes on until the commit hash changes too.
  tellItem({ uncommitted_count: 0 });
  expect(shown()).toBe("saving | Saving…");
  tellItem({ commit_hash: "next", uncommitted_count: 0 });
  await saved;
  expect([shown(), draft.isWorking]).toEqual(["ready-to-publish | Publish", false]);
});

test("a save whose push is refused says so until its commit has been pushed", async () => {
  const { draft, post, shown, tellItem, toast } = openDraft({ uncommitted_count: 2 });
  // The rows change before the request fails: the commit exists, but its push was refused. That is
  // why the draft ends up as behind, with the refusal as its text, and not as unsaved.
  post.mockImplementationOnce(async () => {
    tellItem({ commit_hash: "next", uncommitted_count: 0, commits_ahead: 1, commits_behind: 1 });
    throw new Error("! [rejected] main -> main (fetch first)");
  });
  await draft.save();
  expect(toast.error).toHaveBeenCalledOnce();
  expect(shown()).toMatch(/^behind \| The repository has been updated .* \| Pull$/);
  tellItem({ commit_hash: "merged", uncommitted_count: 0 });
  expect(shown()).toBe("ready-to-publish | Publish");
});

test("publishing asks first, and goes on until its release has ended", async () => {
  const { draft, post, shown, tellItem, tellJobs, toast } = openDraft();
  const answer = { ok: true, deployQueued: true, deployJobId: "j" };
  post.mockResolvedValue(answer);
  // The question is about one particular commit, so it is withdrawn when another takes its place,
  // and has to be put again below.
  draft.requestPublish();
  // Over once there is something else to publish.
  tellItem({ uncommitted_count: 1 });
  tellItem({ commit_hash: "next" });
  expect(draft.isConfirming).toBe(false);

  draft.requestPublish();
  await draft.confirmPublish();
  // No job has come in as a row yet; the answer to the request is enough for the draft to wait for
  // its release.
  expect([shown(), post.mock.calls.length]).toEqual(["waiting-to-release | Publishing…", 1]);
  tellItem(published);
  tellJobs([{ ...job, status: "running" }]);
  // Does nothing while a release is running, so the count of posts stays at one.
  await draft.deployAgain();
  expect(post).toHaveBeenCalledOnce();
  tellJobs([{ ...job, status: "failed", error: "No name" }]);
  expect(shown()).toBe("release-failed | No name | Retry");
  // The toast is general and comes once, while the bar gives the error of the job.
  expect(toast.error).toHaveBeenCalledExactlyOnceWith(
    "Publish failed. Open the deploy log for details.",
  );
});

// In turn: refused with a reason, refused without one, published with nothing to release, and no
// answer in time.
test.each<[string, object | Error]>([
  ["Commit something first.", { ok: false, deployError: "Commit something first." }],
  ["Publish failed", { ok: false }],
  [
    "Published, but no deployable UI or process component was found. Check tovane.config.ts.",
    { ok: true, deploySkipped: true },
  ],
  [
    "Publish timed out. The deploy runner did not respond in time.",
    new DOMException("The operation was aborted", "TimeoutError"),
  ],
])("a publish that comes to nothing says why until the next release: %s", async (text, answer) => {
  const { draft, post, shown, tellJobs, toast } = openDraft();
  // An Error in the table makes the request fail; anything else is what the service answers.
  if (answer instanceof Error) post.mockRejectedValue(answer);
  else post.mockResolvedValue(answer);
  await draft.confirmPublish();
  expect(shown()).toBe(`publish-failed | ${text} | Retry`);
  expect(toast.error).toHaveBeenCalledWith(text);
  // Even a cancelled job clears the failure. Nothing was published according to the rows, so the
  // draft is ready to publish again.
  tellJobs([{ ...job, status: "cancelled" }]);
  expect(shown()).toBe("ready-to-publish | Publish");
});
