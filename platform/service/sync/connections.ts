import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { WebSocketServer } from "ws";
import { HEARTBEAT_MS } from "#shared/sync/protocol.ts";
import { CONNECTION_PATH } from "../dev/faulty-line.ts";
import { type ConnectionParts, SyncConnection } from "./connection.ts";

/** An engine's first message is its longest, and names some hundred streams at most. */
const maxMessageBytes = 1_000_000;

/** The web sockets of all sync engines. */
export class SyncConnections {
  private readonly server = new WebSocketServer({ noServer: true, maxPayload: maxMessageBytes });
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
    this.heartbeat = setInterval(beat, HEARTBEAT_MS);
  }

  close() {
    clearInterval(this.heartbeat);
    for (const webSocket of this.server.clients) webSocket.terminate();
  }

  async upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    const { faults } = this.parts;
    socket.on("error", () => socket.destroy());
    if (request.url?.split("?")[0] !== CONNECTION_PATH) return refuse(socket, 404);

    const fault = faults.take("GET", CONNECTION_PATH);
    if (fault) await faults.hold(fault, "GET", CONNECTION_PATH);
    if (fault?.lose) socket.destroy();
    else if (fault?.status !== undefined) refuse(socket, fault.status);
    else this.server.handleUpgrade(request, socket, head, (webSocket) => this.add(webSocket));
  }

  private add(webSocket: ConstructorParameters<typeof SyncConnection>[0]) {
    const connection = new SyncConnection(webSocket, this.parts);
    this.connections.add(connection);
    webSocket.once("close", () => this.connections.delete(connection));
  }
}

function refuse(socket: Duplex, status: number) {
  socket.end(`HTTP/1.1 ${status} Refused\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`);
}
