import { basename } from "node:path";
import type { WebContents } from "#platform/desktop/contract.ts";
import type { DownloadReport } from "#shared/types/windows.ts";
import type { Shell } from "../shell.ts";

/** A file that is there sooner is told of once. */
const noticeableMs = 1000;

/** What a page of the window saves goes into the user's folder, and the client tells of it. */
export function saveDownloads(page: WebContents, client: WebContents, { clock, host }: Shell) {
  page.on("download", async (file) => {
    const tell = (state: DownloadReport["state"], fileName = file.fileName) =>
      client.send("window:download", { fileName, state });
    const stopWaiting = clock.after(noticeableMs, () => tell("running"));
    try {
      await file.ended;
      tell("saved", basename(await file.moveInto(host.app.getPath("downloads"))));
    } catch {
      tell("failed");
    } finally {
      stopWaiting();
    }
  });
}
