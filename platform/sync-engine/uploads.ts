import type { LocalFile } from "./local-file.ts";
import { Retries } from "./retries.ts";
import type { Surroundings } from "./surroundings.ts";
import type { UploadQueue } from "./upload-queue.ts";

/** Has the queue sent to the service, one transaction after the other. */
export class Uploads {
  isUploading = false;
  private readonly retries: Retries;

  constructor(
    surroundings: Surroundings,
    private readonly file: LocalFile,
    private readonly queue: UploadQueue,
    /** Has a connected window send the next transaction; null when none is connected. */
    private readonly send: () => Promise<void> | null,
    private readonly changed: () => void,
  ) {
    this.retries = new Retries(surroundings, () => this.start());
  }

  /** To call when something may be new in the queue. After a failure it waits for the next attempt. */
  start() {
    if (this.isUploading || this.retries.isWaiting) return;
    this.file.whenFree(() => {
      // Several may have asked for it while a transaction was open.
      if (!this.isUploading) this.sendNext();
    });
  }

  /** The service answers again, or another window can send now. */
  startAnew() {
    this.retries.reset();
    this.start();
  }

  stop() {
    this.retries.reset();
  }

  private sendNext() {
    const sending = this.queue.isEmpty ? null : this.send();
    this.show(sending !== null);
    if (!sending) return;
    const before = this.queue.completed;
    sending
      .then(() =>
        this.file.read(() => {
          if (this.queue.completed === before) throw new Error("Nothing has left the queue");
          this.retries.reset();
          this.sendNext();
        }),
      )
      .catch(() => {
        // Whoever sends keeps what went wrong; here it only matters that it did.
        this.retries.failed();
        this.show(false);
      });
  }

  private show(isUploading: boolean) {
    if (this.isUploading === isUploading) return;
    this.isUploading = isUploading;
    this.changed();
  }
}
