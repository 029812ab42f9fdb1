import { reaction } from "mobx";
import type { DownloadsBridge } from "../../../types/browser-downloads.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { type DownloadRow, isOfDevice } from "./browser-download.ts";
import type { DownloadRecords } from "./download-records.ts";

/**
 * Puts rows right whose download nobody has followed to its end. A row may say that its file is on the way, while the
 * program has ended since or this page has loaded anew. And only the shell knows the place of what nobody has moved from among
 * the downloads.
 */
export class LostDownloads {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly records: DownloadRecords,
    private readonly bridge: Pick<DownloadsBridge, "listDownloads" | "takeDownloadPlaces">,
  ) {}

  follow(): Disposer {
    const { records, runtime } = this;
    void this.askShell();
    const asked = new Set<string>();
    return reaction(
      () => {
        const open = records.rows.filter(
          ({ state, computer_file_path }) =>
            state === "in_progress" || (state === "completed" && !computer_file_path),
        );
        return open.filter((row) => isOfDevice(row, runtime.computer.deviceComputerId));
      },
      (open) => {
        const unknown = open.filter(({ id }) => !records.live.has(id) && !asked.has(id));
        for (const { id } of unknown) asked.add(id);
        if (unknown.length > 0) void this.settle(unknown);
      },
      { fireImmediately: true },
    );
  }

  private async settle(unknown: readonly DownloadRow[]): Promise<void> {
    const { live } = this.records;
    await this.askShell();
    const ids = unknown.flatMap(({ id }) => (live.has(id) ? [] : id));
    const places = (await this.bridge.takeDownloadPlaces({ ids })) ?? {};
    for (const { id, state } of unknown) {
      const place = places[id];
      const end = live.get(id)?.state ?? (place ? "completed" : "interrupted");
      const isOver = state === "in_progress" && end !== state;
      const fields = {
        ...(place && { computer_file_path: place }),
        ...(isOver && { state: end, completed_at: Date.now() }),
      };
      if (!place && !isOver) continue;
      // Another window may have been told of the place.
      const isOpen = "id = ? AND computer_file_path IS NULL";
      await this.runtime.db.update("browser_downloads", fields, isOpen, [id]);
    }
  }

  private async askShell(): Promise<void> {
    const downloads = await this.bridge.listDownloads();
    for (const download of downloads ?? []) this.records.note(download);
  }
}
