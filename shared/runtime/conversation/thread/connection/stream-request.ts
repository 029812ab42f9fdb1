import { isNetworkError } from "../../../../http/network-error.ts";
import { nextTask } from "../../../../next-task.ts";
import { toError } from "../../../../to-error.ts";

export const STREAM_CONNECT_TIMEOUT_MS = 30_000;
/** The service writes a comment line every 15 s, so this is three missed ones. */
export const STREAM_READ_TIMEOUT_MS = 45_000;

/** A reply that is sent again can come in megabytes at once; the page must stay usable meanwhile. */
const sliceBytes = 32_768;
const workBeforePauseMs = 10;

export type RequestEnd =
  | { kind: "refused"; status: number; body: string }
  | { kind: "no-body" }
  | { kind: "closed" }
  | { kind: "connect-timeout" }
  | { kind: "read-timeout" }
  | { kind: "failed"; message: string; isOffline: boolean };

/** One request whose answer is a stream of text, with the time limits of a chat stream. */
export class StreamRequest {
  private readonly aborter = new AbortController();
  private reader: ReadableStreamDefaultReader<Uint8Array> | undefined;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private timedOut: RequestEnd | undefined;
  private workedMs = 0;

  constructor(
    private readonly send: (signal: AbortSignal) => Promise<Response>,
    private readonly onText: (text: string) => void,
  ) {}

  /** Never rejects. */
  async run(connectTimeoutMs: number): Promise<RequestEnd> {
    this.giveUpAfter(connectTimeoutMs, "connect-timeout");
    try {
      const response = await this.send(this.aborter.signal);
      if (!response.ok) {
        const body = await response.text().catch(() => "");
        return { kind: "refused", status: response.status, body };
      }
      if (!response.body) return { kind: "no-body" };
      this.reader = response.body.getReader();
      await this.read(this.reader);
      return this.timedOut ?? { kind: "closed" };
    } catch (error) {
      const { message } = toError(error);
      return this.timedOut ?? { kind: "failed", message, isOffline: isNetworkError(error) };
    } finally {
      this.cancel();
    }
  }

  /** No text is handed on after this. */
  cancel() {
    clearTimeout(this.timer);
    this.aborter.abort();
    this.reader?.cancel().catch(() => {});
  }

  private async read(reader: ReadableStreamDefaultReader<Uint8Array>): Promise<void> {
    const { signal } = this.aborter;
    const decoder = new TextDecoder();
    while (!signal.aborted) {
      const { value } = await reader.read();
      if (!value || signal.aborted) return;
      this.giveUpAfter(STREAM_READ_TIMEOUT_MS, "read-timeout");
      for (let at = 0; at < value.length && !signal.aborted; at += sliceBytes) {
        const startedAt = performance.now();
        this.onText(decoder.decode(value.subarray(at, at + sliceBytes), { stream: true }));
        this.workedMs += performance.now() - startedAt;
        if (this.workedMs < workBeforePauseMs) continue;
        this.workedMs = 0;
        await nextTask();
      }
    }
  }

  private giveUpAfter(delayMs: number, kind: "connect-timeout" | "read-timeout") {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      this.timedOut = { kind };
      this.cancel();
    }, delayMs);
  }
}
