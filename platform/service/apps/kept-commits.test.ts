/*
 * Takes one app through a new branch, commits, a publication, the loss of its computer and failing
 * pushes, and compares its row with the repository that the service keeps. The steps build on each
 * other: each edit replaces the text that the one before has left, and the counts of commits ahead
 * add up.
 */
import { execFileSync } from "node:child_process";
import { existsSync, renameSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startWithApp } from "./testing.ts";

/**
 * Names an author itself, so commits don't depend on the machine's git settings. Throws when git
 * fails, and trims the output so that hashes compare equal.
 */
function git(folder: string, ...args: string[]): string {
  const author = ["-c", "user.name=Ben", "-c", "user.email=ben@test.example"];
  return execFileSync("git", [...author, ...args], { cwd: folder, encoding: "utf8" }).trim();
}

test("the commits of an app outlast its computer, whoever has made them, and so does its branch", async (context) => {
  const { anna, app, ask, edit, item, select } = await startWithApp(context, {});
  const page = "components/board/main.ts";
  // Asked anew each time, because the app later gets a checkout on another computer.
  const folder = () => String(item()?.checkout_path);
  const change = (step: string, body: object) =>
    ask(`POST /spaces/${anna.spaceId}/git/:app/${step}`, body);
  const repository = join(folder(), "../../../../repositories/apps", `${app.id}.git`);
  // Fails if the repository lacks the branch, so a match also proves that the branch has arrived.
  const pushed = () => git(repository, "rev-parse", String(item()?.branch));

  await change("switch", { branch: "guests", newBranch: "guests" });
  expect(pushed()).toBe(item()?.commit_hash);
  edit(page, '"Board"', '"Guests"');
  await change("commit", { message: "Take guests in" });
  expect(item()).toMatchObject({ branch: "guests", commits_ahead: 0, commit_hash: pushed() });

  const asked = await ask(`GET /spaces/${anna.spaceId}/git/:app/status?fetch=1`);
  expect(asked).toMatchObject({ status: 200, body: { ahead: 0, behind: 0 } });

  // A publication takes along what a terminal has committed.
  edit(page, '"Guests"', '"Our guests"');
  // Goes past the service, whose row can learn of this commit only afterwards.
  git(folder(), "commit", "-qam", "Name them");
  await ask("POST /apps/:app/publish");
  expect(item()).toMatchObject({ commits_ahead: 0, commit_hash: pushed() });

  // Noted before the memberships go, since the row is about to change.
  const left = { computer: String(item()?.checkout_computer_id), folder: folder() };
  const sql = "SELECT id FROM computer_space_memberships WHERE computer_id = ?";
  for (const { id } of select(sql, [left.computer])) {
    await anna.upload([{ table: "computer_space_memberships", op: "DELETE", id: String(id) }]);
  }
  // The folder need not be gone yet when the upload returns.
  await expect.poll(() => existsSync(left.folder)).toBe(false);
  const create = `POST /spaces/${anna.spaceId}/computers/create`;
  const { computerId } = (await ask(create, { type: "vorn-sandbox" })).body;
  const last = item()?.commit_hash;
  await ask(`POST /spaces/${anna.spaceId}/drive/:app/clone-to-computer`, { computerId });
  expect(item()).toMatchObject({ branch: "guests", commit_hash: last, commits_ahead: 0 });

  // A push that fails holds nothing up, but who wants one is told.
  renameSync(repository, `${repository}.away`);
  edit(page, '"Our guests"', '"Friends"');
  expect((await change("commit", { message: "Call them friends" })).status).toBe(200);
  expect((await ask("POST /apps/:app/publish")).body.ok).toBe(true);
  edit(page, '"Friends"', '"Our friends"');
  expect((await change("commit", { message: "Ours", push: true })).status).toBe(409);
  // The refused push still leaves its commit: "Call them friends" and "Ours" make 2, with nothing
  // uncommitted.
  expect(item()).toMatchObject({ commits_ahead: 2, uncommitted_count: 0 });
  // Back in place, so a missing repository can't be why the next commit stays unpushed.
  renameSync(`${repository}.away`, repository);

  // What would also reach another repository waits until somebody wants that.
  const elsewhere = join(folder(), "../elsewhere.git");
  git("/", "init", "-q", "--bare", elsewhere);
  git(folder(), "remote", "set-url", "--add", "--push", "origin", elsewhere);
  edit(page, '"Our friends"', '"Everybody"');
  expect((await change("commit", { message: "Name all" })).status).toBe(200);
  // The commit succeeds but joins the 2 that wait already, which makes 3.
  expect(item()).toMatchObject({ commits_ahead: 3 });
  expect(git(elsewhere, "branch")).toBe("");
});
