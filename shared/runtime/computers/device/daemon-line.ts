import { toError } from "../../../to-error.ts";
import type { DaemonMessage } from "../../../types/daemon.ts";
import { daemonAway, daemonLate } from "../../../types/failure-codes.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { blobOfBase64 } from "../../files/open-file/content/base64.ts";
import { CallError } from "../../ground/api/responses.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";

interface PendingCall {
  settle(answer: { result?: unknown; error?: string }): void;
}

const callMs = 30_000;

/** Any other path begins at a place that the daemon knows. */
const wholePath = /^(\/|[a-z]:[\\/])/i;

/**
 * Calls the daemon of this device, and fails with a `CallError`. The shell carries the calls, and hands each message of the
 * daemon to every window.
 */
export class DaemonLine {
  private readonly pending = new Map<string, PendingCall>();
  /** An answer to the page before a reload must not settle a call of this one. */
  private lastNumber = Date.now();

  constructor(private readonly runtime: AppRuntime) {}

  get isThere(): boolean {
    return window.tovaneComputer !== undefined;
  }

  /** The listener hears all but the answers to calls. */
  listen(onMessage: (message: DaemonMessage) => void): Disposer | null {
    const stop = window.tovaneComputer?.onMessage((received) => {
      const message = received as DaemonMessage;
      if (message.type === "rpc-response") return this.pending.get(message.id)?.settle(message);
      if (message.type === "daemon-status" && !message.connected) this.failAll();
      onMessage(message);
    });
    return stop ?? null;
  }

  async call<Result>(method: string, params: object = {}, limitMs = callMs): Promise<Result> {
    const bridge = window.tovaneComputer;
    if (!bridge) throw new CallError(daemonAway);
    const { windowId } = this.runtime;
    const id = `crpc-${windowId && `${windowId}-`}${++this.lastNumber}`;
    return new Promise<Result>((resolve, reject) => {
      const settle: PendingCall["settle"] = ({ result, error }) => {
        clearTimeout(timer);
        this.pending.delete(id);
        if (error === undefined) resolve(result as Result);
        else reject(new CallError(error));
      };
      const timer = setTimeout(settle, limitMs, { error: daemonLate });
      this.pending.set(id, { settle });
      bridge.send({ type: "rpc", id, method, params });
    });
  }

  /** From the disk where the page can: a long answer of the daemon takes many times longer, and reaches all windows. */
  async readFile(filePath: string): Promise<Blob> {
    const openFile = wholePath.test(filePath) && window.tovaneComputer?.openFile;
    if (openFile) {
      return openFile(filePath).catch((error) => {
        throw new CallError(toError(error).message);
      });
    }
    const { data } = await this.call<{ data: string }>("fs.read", { filePath });
    return blobOfBase64(data);
  }

  /** Whatever the daemon was doing has ended with it. */
  private failAll() {
    for (const { settle } of [...this.pending.values()]) settle({ error: daemonAway });
  }
}
