import type { WebSocket } from "ws";
import { SYNC_PATH } from "#shared/sync/protocol.ts";
import type { Faults } from "./faults.ts";

export const CONNECTION_PATH = `/${SYNC_PATH}`;

/**
 * Sends the service's messages on a web socket, each of which counts as an answer for the faults: one
 * that is lost or has a status ends the connection.
 */
export class FaultyLine {
  /** Keeps the order when a message is held back. */
  private last: Promise<void> = Promise.resolve();

  constructor(
    private readonly socket: WebSocket,
    private readonly faults: Faults,
  ) {}

  /** Resolves when the text has left, or the connection has ended. */
  send(text: string): Promise<void> {
    const fault = this.faults.take("GET", CONNECTION_PATH);
    const held = fault && this.faults.hold(fault, "GET", CONNECTION_PATH);
    this.last = this.last.then(async () => {
      await held;
      if (fault?.lose || fault?.status !== undefined) this.socket.terminate();
      else await new Promise<void>((resolve) => this.socket.send(text, () => resolve()));
    });
    return this.last;
  }
}
