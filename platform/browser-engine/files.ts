/*
 * Records the downloads of pages, tells of their progress and lets others move, read, cancel or
 * discard them by id. A page has to be followed first: its download event enters the file, and its
 * end either files it under its path or forgets it. Reading and moving go through one lookup that
 * throws for an unknown id. Cleanup goes by the recorded paths, so downloads still under way are
 * left alone.
 */
import { readFile } from "node:fs/promises";
import type { Download, WebContents } from "#platform/desktop/contract.ts";
import type { DownloadState, SavedPageFile } from "#shared/types/browser-engine.ts";
import type { Files, OperationContext } from "./contract.ts";
import type { EngineTabs } from "./engine-tabs.ts";
import { Refusal } from "./operations.ts";
import type { TabEvents } from "./tab-events.ts";

/** What pages have saved in this run. */
export class EngineFiles implements Files {
  private readonly known = new Map<string, Download>();
  /** By the places where the files have first lain, under which others know them. */
  private readonly ids = new Map<string, string>();

  constructor(private readonly tabs: EngineTabs) {}

  readonly download = (context: OperationContext, url: string) =>
    this.tabs.onPage(context, async (page): Promise<SavedPageFile> => {
      const file = await page.saveURL(url);
      // Cancelling does not settle this call itself: it makes the file end, and the missing path
      // then leads to the refusal below.
      context.signal?.addEventListener("abort", () => file.cancel());
      const end = await file.ended;
      const { id, fileName, path, receivedBytes: sizeBytes } = file;
      // The path decides whether the file has arrived; the end only serves the message.
      if (path) return { id, fileName, path, sizeBytes };
      throw new Refusal("failed", `${fileName} did not arrive: the download was ${end}`);
    });

  follow(page: WebContents, events: TabEvents) {
    page.on("download", (file) => {
      const { id, fileName, url } = file;
      const tell = (state: DownloadState) => {
        // Read anew each time, so that every event carries the current counts and path.
        const { totalBytes, receivedBytes: bytesReceived, path: tempPath } = file;
        events.tell("download", { id, state, fileName, url, totalBytes, bytesReceived, tempPath });
      };
      // Before "started" is told, so that whoever hears it can already use the id.
      this.known.set(id, file);
      tell("started");
      file.on("progress", () => tell("progress"));
      file.ended.then((end) => {
        // Also before the end is told, so that a listener can look up the id by path. The entry
        // keeps this first path even after moveDownload.
        if (file.path) this.ids.set(file.path, id);
        else this.known.delete(id);
        tell(end);
      });
    });
  }

  /**
   * Does nothing for an unknown id, where the other methods throw.
   */
  readonly cancelDownload = (id: string) => this.known.get(id)?.cancel();

  readonly moveDownload = (id: string, path: string) => this.find(id).moveTo(path);

  readonly downloadIdForPath = (tempPath: string) => {
    const id = this.ids.get(tempPath);
    if (!id) throw new Error(`No download lies at ${tempPath}`);
    return id;
  };

  readonly pathOfDownload = (id: string) => {
    const { path, fileName } = this.find(id);
    if (!path) throw new Error(`${fileName} has not arrived.`);
    return path;
  };

  readonly readDownloadFile = (id: string) => readFile(this.pathOfDownload(id));

  readonly cleanupDownloads = async () => {
    // A Map allows its current entry to be deleted during the loop. If a discard fails, the loop
    // stops and the remaining files stay known.
    for (const [tempPath, id] of this.ids) {
      await this.find(id).discard();
      this.ids.delete(tempPath);
      this.known.delete(id);
    }
  };

  private find(id: string): Download {
    const file = this.known.get(id);
    if (!file) throw new Error(`Download ${id} is unknown`);
    return file;
  }
}
