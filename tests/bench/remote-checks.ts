/*
 * Gives a user 50 repositories, opens the app in two pages and answers their remote checks itself,
 * noting how many are open at the same moment. The rows are uploaded and the route is set before
 * the first page opens, so that no check is missed.
 */
import { randomUUID } from "node:crypto";
import { signIn } from "#platform/service/sync/testing.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";

const repositoryCount = 50;
const answerMs = 100;

/** How many connections the check of all repositories takes from what the user sends, with two pages open. */
export async function measureRemoteChecks(url: string): Promise<Figure[]> {
  const user = await signIn(url, "maintainer");
  const rows = Array.from({ length: repositoryCount }, (_, number) => ({
    space_id: user.spaceId,
    type: "mount",
    name: `repository-${number}`,
    path: `repository-${number}`,
    branch: "main",
  }));
  await user.upload(
    rows.map((data) => ({ op: "PUT", table: "drive_items", id: randomUUID(), data })),
  );
  const profile = await openProfile(url);
  try {
    // A set, since both pages may ask about the same repository.
    const asked = new Set<string>();
    let underWay = 0;
    let most = 0;
    await profile.context.route(/\/git\/[^/]+\/status\?fetch=1/, async (route) => {
      asked.add(route.request().url());
      // Counts this request in before comparing: two that overlap make 2, two in a row leave it at
      // 1.
      most = Math.max(most, ++underWay);
      // Holding the answer back makes requests that are sent together overlap.
      await new Promise((resolve) => setTimeout(resolve, answerMs));
      underWay--;
      await route.fulfill({ json: { ahead: 0, behind: 0, files: [] } });
    });
    const page = await profile.openAs("maintainer");
    await profile.openAs("maintainer");
    while (asked.size < repositoryCount) await page.waitForTimeout(100);
    return [{ name: "Remotes that are asked at once, of 50", value: most, limit: 2 }];
  } finally {
    await profile.close();
  }
}
