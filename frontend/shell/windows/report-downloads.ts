import { basename } from "node:path";
import type { WebContents } from "#platform/desktop/contract.ts";
import type { DownloadReport } from "#shared/types/windows.ts";
import type { Clock } from "../clock.ts";

/** A file that is there sooner is told of once. */
const noticeableMs = 1000;

/** Has the client tell the user of the files that a page of its window saves. */
export function reportDownloads(page: WebContents, client: WebContents, clock: Clock) {
  page.on("download", async (suggestedName, saved) => {
    const tell = (state: DownloadReport["state"], fileName = suggestedName) =>
      client.send("window:download", { fileName, state });
    const stopWaiting = clock.after(noticeableMs, () => tell("running"));
    const path = await saved;
    stopWaiting();
    if (path) tell("saved", basename(path));
    else tell("failed");
  });
}
