import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import { DownloadedFile } from "../downloaded-file.ts";
import type { ChromiumHost } from "./host.ts";

/** Chromium has no place to show them in a window of ours, so each page tells of those that it has begun. */
export class Downloads {
  private readonly unfinished = new Map<string, DownloadedFile>();

  constructor(private readonly host: ChromiumHost) {}

  async follow(browser: DevToolsSession) {
    const { frames, app } = this.host;
    browser.on("Browser.downloadWillBegin", ({ frameId, guid, url, suggestedFilename }) => {
      const stop = () => browser.tell("Browser.cancelDownload", { guid });
      const named = { id: guid, url, fileName: suggestedFilename };
      const file = new DownloadedFile(named, this.folder, stop);
      this.unfinished.set(guid, file);
      const page = frames.find(frameId)?.page;
      if (page) return page.fire("download", file);
      // Its page has closed already.
      file.ended.then(() => file.moveInto(app.getPath("downloads"))).catch(() => {});
    });
    browser.on("Browser.downloadProgress", ({ guid, state, receivedBytes, totalBytes }) => {
      const file = this.unfinished.get(guid);
      file?.receive(receivedBytes, totalBytes);
      if (state === "inProgress") return;
      this.unfinished.delete(guid);
      void file?.end(state === "completed");
    });
    // Left from a program that was killed.
    await this.clear();
    const toFolder = { behavior: "allowAndName", downloadPath: this.folder } as const;
    browser.tell("Browser.setDownloadBehavior", { ...toFolder, eventsEnabled: true });
  }

  async clear(): Promise<void> {
    // What can't be deleted now goes with the next start.
    await rm(this.folder, { recursive: true, force: true }).catch(() => {});
  }

  private get folder(): string {
    return join(this.host.app.getPath("userData"), "Downloads");
  }
}
