import type { SyncDatabaseOptions } from "#shared/sync/engine.ts";
import type { HostMessage, HostNews } from "./board.ts";
import type { Line } from "./calls.ts";

/** The engine's core in a worker of this window, for as long as the window has the file's lock. */
export class OwnHost {
  readonly id = crypto.randomUUID();
  /** Rejects when the file cannot be opened. */
  readonly started: Promise<void>;
  private readonly worker = new Worker(new URL("./host-worker.ts", import.meta.url), {
    type: "module",
  });
  private noteClosed = () => {};

  constructor(options: SyncDatabaseOptions) {
    const { worker } = this;
    this.started = new Promise((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<HostNews>) => {
        if (data.type === "started") resolve();
        if (data.type === "failed") reject(data.error);
        if (data.type === "closed") this.noteClosed();
      };
      worker.onerror = () => reject(new Error("The sync engine could not be loaded"));
    });
    this.tell({ type: "start", hostId: this.id, options });
    addEventListener("online", this.tellOnline);
  }

  openLine(windowId: string): Line {
    const { port1, port2 } = new MessageChannel();
    this.tell({ type: "open", windowId, line: port2 }, [port2]);
    return port1;
  }

  /** Ends the worker as a crash would: the file is sound at any time, and the next host goes on with it. */
  async close() {
    const closed = new Promise<void>((resolve) => {
      this.noteClosed = resolve;
    });
    this.tell({ type: "close" });
    await closed;
    this.end();
  }

  end() {
    removeEventListener("online", this.tellOnline);
    this.worker.terminate();
  }

  private readonly tellOnline = () => this.tell({ type: "online" });

  private tell(message: HostMessage, transferred: Transferable[] = []) {
    this.worker.postMessage(message, transferred);
  }
}
