/*
 * Compares the service's answer about the state of a checkout with a plain git status in the same
 * folder. It commits 20,000 empty files, adds one that git does not know, and uploads a drive item
 * that points to the checkout. Both ways are then timed in alternate rounds, and the figure is the
 * ratio of their medians: 30 ms against 20 ms would give 1.5, just at the limit.
 */
import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import type { Figure } from "./bench.ts";
import { median } from "./meters/median.ts";

const folders = 200;
const filesInFolder = 100;
const rounds = 21;

/** What the service adds to the time that git itself takes to look through a large checkout. */
export async function measureGitStatus({
  url,
  data,
}: {
  url: string;
  data: string;
}): Promise<Figure[]> {
  const user = await signIn(url, "programmer");
  // The uploaded item below repeats this computer, space and folder name, so a change here has to
  // be made there too.
  const checkout = join(data, "computers", "office", user.spaceId, "large");
  for (let folder = 0; folder < folders; folder++) {
    const place = join(checkout, `folder ${folder}`);
    mkdirSync(place, { recursive: true });
    for (let file = 0; file < filesInFolder; file++) writeFileSync(join(place, `${file}.txt`), "");
  }
  const git = (...args: string[]) => promisify(execFile)("git", args, { cwd: checkout });
  await git("init", "--quiet");
  await git("add", ".");
  // Given with the command, so that the commit also works on a machine where git has no identity
  // set.
  const identity = ["-c", "user.name=Anna", "-c", "user.email=anna@test.example"];
  await git(...identity, "commit", "--quiet", "-m", "Begin");
  // Comes after the commit and is never added, so it is the one file that a status has to list.
  writeFileSync(join(checkout, "changed.txt"), "");

  const itemId = randomUUID();
  const values = {
    space_id: user.spaceId,
    type: "mount",
    name: "large",
    path: "large",
    checkout_computer_id: "office",
    checkout_path: checkout,
  };
  await user.upload([{ table: "drive_items", op: "PUT", id: itemId, data: values }]);
  const route = `GET /spaces/${user.spaceId}/git/${itemId}/status`;
  const askService = async () => {
    const { status, body } = await ask(url, route, null, user.token);
    // An answer without files fails here as well, so that a quick error never counts as a quick
    // status.
    if (body.files?.length !== 1) throw new Error(`The service answered ${status}.`);
  };

  const times: { git: number[]; service: number[] } = { git: [], service: [] };
  // In turns, so that whatever else the machine does hits both.
  for (let round = 0; round < rounds; round++) {
    times.git.push(await timeOf(() => git("status")));
    times.service.push(await timeOf(askService));
  }
  const value = median(times.service) / median(times.git);
  return [{ name: "Status of 20,000 files to that of git alone", value, limit: 1.5 }];
}

/**
 * A failure of the work goes on to the caller, and no time is noted for it.
 */
async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}
