/*
 * Connects a repository through the page's own API client, and lets a test change it from outside.
 * `openRepository` needs the computer online before it connects, and the row's chip before it
 * reads the checkout's path. `cloneAside` makes a second working copy, in which `git` can then act
 * under another name.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { onTestFinished } from "vitest";
import { openDrive, row } from "./drive-tab.ts";
import { type SignInOptions, signIn } from "./sign-in.ts";
import { emptyThread, send } from "./thread-pane.ts";

export interface Repository {
  /** Of the user. */
  email: string;
  itemId: string;
  /** Where its checkout lies on the computer "Office". */
  folder: string;
}

/** Signs in, and connects a repository of the code host, whose folder is then open in the drive. */
export async function openRepository(
  page: Page,
  name: string,
  options?: SignInOptions,
): Promise<Repository> {
  const { email, url } = await signIn(page, options);
  await emptyThread(page).waitFor();
  await send(page, "[mock:computer,online]");
  await page.getByText("Office is online").waitFor();
  await openDrive(page);
  const repoUrl = `${url}/git/${name}.git`;
  // From "team/notes" comes "notes", which is both the path to connect and the name of the row.
  const path = name.split("/").at(-1) ?? "";
  const itemId = await page.evaluate(
    async (json) => {
      const { api, space } = window.__TOVANE_RUNTIME__ ?? {};
      const request = { param: { spaceId: space?.currentSpaceId ?? "" }, json };
      const answer = await api?.rpc.post("/spaces/:spaceId/git/connect", request);
      return String((await answer?.json())?.id);
    },
    { repoUrl, path, authMode: "public", checkoutComputerId: "office" },
  );
  await chip(page, path, "Git branch main").waitFor();
  await row(page, path).click();
  // Reads the rows once, without waiting, so it has to follow the wait for the chip.
  const folder = await page.evaluate((id) => {
    const rows = window.__TOVANE_RUNTIME__?.drive.data.activeRawRows;
    return String(rows?.find((one) => one.id === id)?.checkout_path);
  }, itemId);
  return { email, itemId, folder };
}

/** The button at a repository's row that says how it stands. */
export const chip = (page: Page, name: string, says: string | RegExp) =>
  row(page, name).getByRole("button", { name: says });

/** Runs git as somebody else. */
export function git(folder: string, ...args: string[]): string {
  // Given by `-c`, these hold for one call and outrank the configuration of the machine. Without
  // `quotePath=false`, git would print "é.md" as "\303\251.md", in quotes.
  const settings = ["user.name=Grace", "user.email=grace@example.org", "core.quotePath=false"];
  const options = settings.flatMap((setting) => ["-c", setting]);
  // A failing command throws. Trimming also takes leading blanks: " M a.txt" from a short status
  // becomes "M a.txt".
  return execFileSync("git", [...options, ...args], { cwd: folder, encoding: "utf8" }).trim();
}

/** A colleague's own clone. */
export function cloneAside(page: Page, name: string): string {
  const folder = mkdtempSync(join(tmpdir(), "colleague-"));
  // Registered before the clone, so the folder goes even if cloning fails. It needs a running
  // test.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // The dot clones into the empty folder itself, so the returned path is the root of the working
  // copy.
  git(folder, "clone", "-q", `${new URL(page.url()).origin}/git/${name}.git`, ".");
  return folder;
}
