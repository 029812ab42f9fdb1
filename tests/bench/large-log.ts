/*
 * Opens a log of 300 MB in the drive and counts the data that the page receives until it gives up
 * on showing it. The file is written straight into the folder that the service names for the
 * user's space, and the page then gets to it by clicks as a user would.
 */
import { appendFileSync } from "node:fs";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { sidebar } from "../helpers/page/sidebar.ts";
import type { Figure } from "./bench.ts";
import { openProfile } from "./meters/browser-profile.ts";

const megabytes = 300;

/** What a page loads of a log that is too large to be shown. */
export async function measureLargeLog(url: string): Promise<Figure[]> {
  const { spaceId } = await signIn(url, "logger");
  const profile = await openProfile(url);
  try {
    const page = await profile.openAs("logger");
    const { body } = await ask(url, "GET /dev/drive");
    const { folder } = body.find((one: { spaceId: string }) => one.spaceId === spaceId);
    // 40,000 lines of 26 characters make 1,040,000, cut to 1,000,000 single-byte characters, so
    // each append adds exactly one megabyte.
    const lines = "One more line of the log.\n".repeat(40_000).slice(0, 1_000_000);
    for (let count = 0; count < megabytes; count++) appendFileSync(`${folder}/large.log`, lines);

    const line = await page.context().newCDPSession(page);
    await line.send("Network.enable");
    let bytes = 0;
    // Adds up the chunks of all responses, not just the log's, by their length after
    // decompression. It has to listen before the first click, as earlier data is not told again.
    line.on("Network.dataReceived", ({ dataLength }) => {
      bytes += dataLength;
    });
    await sidebar(page).getByRole("button", { name: "Drive" }).click();
    await page.getByRole("treeitem", { name: "Files" }).click();
    await page.getByRole("treeitem", { name: "large.log" }).click();
    await page.getByText("File too large to display in editor").waitFor();
    // What was under way when the page gave up.
    await page.waitForTimeout(2000);
    const name = `What the page gets of a log of ${megabytes} MB`;
    return [{ name, value: bytes / 1_000_000, limit: 20, unit: " MB" }];
  } finally {
    await profile.close();
  }
}
