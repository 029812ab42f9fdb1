import { basename, dirname } from "node:path";
import type { WebContents } from "#platform/desktop/contract.ts";
import type { DownloadReport } from "#shared/types/windows.ts";
import type { Shell } from "../shell.ts";

/** A file that is there sooner is told of once. */
const noticeableMs = 1000;

/** The client tells of what a page of the window saves. */
export function saveDownloads(page: WebContents, client: WebContents, { clock, host }: Shell) {
  page.on("download", async (file) => {
    const tell = (state: DownloadReport["state"], fileName = file.fileName) =>
      client.send("window:download", { fileName, state });
    const stopWaiting = clock.after(noticeableMs, () => tell("running"));
    await file.ended;
    stopWaiting();
    const { path } = file;
    const isThere = path !== null && dirname(path) === host.app.getPath("downloads");
    if (isThere) tell("saved", basename(path));
    else tell("failed");
  });
}
