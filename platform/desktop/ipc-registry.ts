import type { Ipc, IpcEvent, IpcMessageEvent, WebContents } from "./contract.ts";
import { Listeners } from "./listeners.ts";

type Handler = Parameters<Ipc["handle"]>[1];
type ListenerValues = Record<string, [event: IpcMessageEvent, ...values: unknown[]]>;

/** Who answers which channel, and how a call that reached the shell is carried out. */
export class IpcRegistry implements Ipc {
  private readonly handlers = new Map<string, Handler>();
  private readonly listeners = new Listeners<ListenerValues>();

  handle(channel: string, handler: Handler) {
    if (this.handlers.has(channel)) throw new Error(`"${channel}" has a handler already.`);
    this.handlers.set(channel, handler);
  }

  on(channel: string, listener: (event: IpcMessageEvent, ...values: unknown[]) => void) {
    return this.listeners.add(channel, listener);
  }

  /** Rejects with what the handler throws; a channel without a handler rejects too. */
  async answerRequest(sender: WebContents, channel: string, values: unknown[]): Promise<unknown> {
    const handler = this.handlers.get(channel);
    if (!handler) throw new Error(`"${channel}" has no handler.`);
    const event: IpcEvent = { sender };
    return handler(event, ...values);
  }

  takeMessage(sender: WebContents, channel: string, value: unknown) {
    this.listeners.emit(channel, { sender }, value);
  }

  answerSync(sender: WebContents, channel: string): unknown {
    const event: IpcMessageEvent = { sender };
    this.listeners.emit(channel, event);
    return event.returnValue;
  }
}
