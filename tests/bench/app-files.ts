/*
 * Counts how often the service runs "git status" while 500 files are written into an app within
 * about five seconds, and how many requests the app's tab makes meanwhile. A small script named
 * `git` stands first in the service's path, adds a line to a log for each such call and passes
 * every call on to the real git. The app is opened and left to settle before both counts start.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { appLink, askForApp } from "../helpers/page/sample-app.ts";
import { startService } from "../helpers/service-process.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";

const writtenFiles = 500;
const writingMs = 5000;

/** Notes each call of "git status" before it passes it on. */
const countingGit = `#!/bin/sh
case " $* " in *" status "*) echo status >> "$0.log" ;; esac
PATH=\${PATH#*:} exec git "$@"
`;

/** How often the service asks git about an app while the agent writes its files, and the app's tab the service. */
export async function measureAppFiles(): Promise<Figure[]> {
  const data = mkdtempSync(join(tmpdir(), "bench-app-files-"));
  const git = join(data, "git");
  writeFileSync(git, countingGit, { mode: 0o755 });
  // The folder with the counting script comes first, so the service finds that one. The script
  // cuts this first entry off again, or it would call itself without end.
  const PATH = [data, process.env.PATH].join(delimiter);
  const service = await startService({ data: join(data, "service"), env: { PATH } });
  const profile = await openProfile(service.url);
  try {
    const user = await signIn(service.url, "app-builder");
    const page = await profile.openAs("app-builder");
    const appId = await askForApp(page);
    await appLink(page).click();
    await page.locator("iframe[title='App preview'][aria-hidden=false]").waitFor();
    await page.waitForTimeout(3000);

    // Drops the calls made while the app was opened, and makes sure that there is a file to read
    // later.
    writeFileSync(`${git}.log`, "");
    let requests = 0;
    page.on("request", (request) => {
      // What the app requests from within its own frame is left out.
      if (request.frame() === page.mainFrame()) requests++;
    });
    const begunAt = performance.now();
    const write = `POST /spaces/${user.spaceId}/containers/${appId}/write`;
    await Promise.all(
      Array.from({ length: writtenFiles }, async (_, number) => {
        // Spreads the writes: number 250 starts after 2500 ms, whether or not the earlier ones are
        // answered.
        await page.waitForTimeout((number * writingMs) / writtenFiles);
        await ask(service.url, write, { path: `notes/${number}.md`, content: "Done" }, user.token);
      }),
    );
    // A machine that is busy needs longer for the same files.
    const share = writingMs / Math.max(writingMs, performance.now() - begunAt);
    // Each call leaves a line with its end, so two calls split into three parts. If the writing
    // took 10 seconds, the share is 0.5 and 16 calls count as 8.
    const questions = readFileSync(`${git}.log`, "utf8").split("\n").length - 1;
    return [
      {
        name: 'Calls of "git status" while 500 files are written',
        value: questions * share,
        limit: 10,
      },
      { name: "Requests of the app's tab meanwhile", value: requests, limit: 0 },
    ];
  } finally {
    await profile.close();
    await service.stop();
    await rm(data, { recursive: true, maxRetries: 10 });
  }
}
