import type { WebSocket } from "ws";
import { heartbeatMs } from "#shared/sync/protocol.ts";
import type { SocketRoute } from "../web-sockets.ts";
import { type ConnectionParts, connectionPath, SyncConnection } from "./connection.ts";

/** The web sockets of all sync engines. */
export class SyncConnections implements SocketRoute {
  readonly path = connectionPath;
  /** An engine's first message is its longest, and names some hundred streams at most. */
  readonly maxMessageBytes = 1_000_000;
  private readonly connections = new Set<SyncConnection>();
  private readonly heartbeat: NodeJS.Timeout;

  constructor(private readonly parts: ConnectionParts) {
    parts.rows.onChange(() => {
      for (const connection of this.connections) connection.noteChanges();
    });
    const beat = () => {
      for (const connection of this.connections) connection.beat();
    };
    // A fault thereby shows at once, also on connections that have nothing to tell.
    parts.faults.onSet(beat);
    this.heartbeat = setInterval(beat, heartbeatMs);
  }

  close() {
    clearInterval(this.heartbeat);
  }

  add(webSocket: WebSocket) {
    const connection = new SyncConnection(webSocket, this.parts);
    this.connections.add(connection);
    webSocket.once("close", () => this.connections.delete(connection));
  }
}
