import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { DownloadFolder } from "../download-folder.ts";
import { DownloadedFile } from "../downloaded-file.ts";
import type { ChromiumHost } from "./host.ts";

/** Chromium has no place to show them in a window of ours, so each page tells of those that it has begun. */
export class Downloads {
  private readonly unfinished = new Map<string, DownloadedFile>();

  constructor(
    private readonly host: ChromiumHost,
    private readonly folder: DownloadFolder,
  ) {}

  follow(browser: DevToolsSession) {
    const { frames } = this.host;
    browser.on("Browser.downloadWillBegin", ({ frameId, guid, url, suggestedFilename }) => {
      const stop = () => browser.tell("Browser.cancelDownload", { guid });
      const named = { id: guid, url, fileName: suggestedFilename };
      const page = frames.find(frameId)?.page;
      // Nobody would hear of one whose page has closed already.
      const isPrivate = page?.isDestroyed() === false && page.session.isInMemory;
      const file = new DownloadedFile(named, this.folder, stop, isPrivate);
      this.unfinished.set(guid, file);
      page?.fire("download", file);
    });
    browser.on("Browser.downloadProgress", ({ guid, state, receivedBytes, totalBytes }) => {
      const file = this.unfinished.get(guid);
      file?.receive(receivedBytes, totalBytes);
      if (state === "inProgress") return;
      this.unfinished.delete(guid);
      void file?.end(state === "completed");
    });
    // Left from a program that was killed.
    void this.folder.handOver();
    const toFolder = { behavior: "allowAndName", downloadPath: this.folder.path } as const;
    browser.tell("Browser.setDownloadBehavior", { ...toFolder, eventsEnabled: true });
  }
}
