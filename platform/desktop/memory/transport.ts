import { readFileSync } from "node:fs";
import { basename } from "node:path";
import type { BridgeListener, BridgeTransport, WebContents } from "../contract.ts";
import type { IpcRegistry } from "../ipc-registry.ts";
import { createValueCodec } from "../values.ts";

/** Values change on the way between processes, so they have to make it here too. */
const { encode, decode } = createValueCodec();
const copy = <Value>(value: Value) => decode(encode(value)) as Value;

/** The end of the calls that a page holds. */
export class MemoryTransport implements BridgeTransport {
  private readonly listeners = new Map<string, Set<BridgeListener>>();

  constructor(
    private readonly ipc: IpcRegistry,
    private readonly page: WebContents,
  ) {}

  async request(channel: string, ...values: unknown[]): Promise<unknown> {
    try {
      const answer = await this.ipc.answerRequest(this.page, channel, copy(values));
      return copy(answer);
    } catch (error) {
      throw new Error((error as Error).message);
    }
  }

  async requestFile(channel: string, ...values: unknown[]): Promise<File> {
    const path = String(await this.request(channel, ...values));
    return new File([readFileSync(path)], basename(path));
  }

  message(channel: string, value?: unknown) {
    this.ipc.takeMessage(this.page, channel, copy(value));
  }

  requestSync(channels: string[]): unknown[] {
    return channels.map((channel) => copy(this.ipc.answerSync(this.page, channel)));
  }

  listen(channel: string, handler: BridgeListener) {
    this.listeners.set(channel, (this.listeners.get(channel) ?? new Set()).add(handler));
  }

  stopListening(channel: string, handler: BridgeListener) {
    this.listeners.get(channel)?.delete(handler);
  }

  /** What the shell sends to the page. */
  receive(channel: string, values: unknown[]) {
    for (const handler of [...(this.listeners.get(channel) ?? [])]) {
      handler({}, ...copy(values));
    }
  }

  /** A new document knows none of the listeners of the last one. */
  forgetListeners() {
    this.listeners.clear();
  }
}
