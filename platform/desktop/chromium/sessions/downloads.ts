import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { DownloadFolder } from "../../download-folder.ts";
import { DownloadedFile } from "../../downloaded-file.ts";
import type { ChromiumHost } from "../host.ts";

/** Most files are there sooner. */
const longMs = 1000;

/** Chromium has no place to show them in a window of ours, so each page tells of those that it has begun. */
export class Downloads {
  private readonly unfinished = new Map<string, DownloadedFile>();
  private spareWindow: ReturnType<ChromiumHost["openWindow"]> | null = null;

  constructor(
    private readonly host: ChromiumHost,
    private readonly folder: DownloadFolder,
  ) {}

  follow(browser: DevToolsSession) {
    const { frames } = this.host;
    browser.on("Browser.downloadWillBegin", ({ frameId, guid, url, suggestedFilename }) => {
      const stop = () => browser.tell("Browser.cancelDownload", { guid });
      const page = frames.find(frameId)?.page;
      const source = page?.saving.source ?? url;
      const named = { id: guid, url: source, fileName: suggestedFilename };
      // Nobody would hear of one whose page has closed already.
      const isPrivate = page?.isDestroyed() === false && page.session.isInMemory;
      const file = new DownloadedFile(named, this.folder, stop, isPrivate);
      this.unfinished.set(guid, file);
      setTimeout(() => this.keepChromiumFromAsking(), longMs).unref();
      page?.fire("download", file);
    });
    browser.on("Browser.downloadProgress", ({ guid, state, receivedBytes, totalBytes }) => {
      const file = this.unfinished.get(guid);
      file?.receive(receivedBytes, totalBytes);
      if (state === "inProgress") return;
      this.unfinished.delete(guid);
      this.keepChromiumFromAsking();
      void file?.end(state === "completed");
    });
    // Left from a program that was killed.
    void this.folder.handOver();
    const toFolder = { behavior: "allowAndName", downloadPath: this.folder.path } as const;
    browser.tell("Browser.setDownloadBehavior", { ...toFolder, eventsEnabled: true });
  }

  /** Of a close of its last window the program would hear only after that. So it has another one, which nobody sees. */
  private keepChromiumFromAsking() {
    if (this.unfinished.size > 0) {
      this.spareWindow ??= this.host.openWindow(
        () => {},
        () => {},
      );
      this.spareWindow.catch(() => {});
      return;
    }
    this.spareWindow?.then(({ launched }) => launched.close()).catch(() => {});
    this.spareWindow = null;
  }
}
