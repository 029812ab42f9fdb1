import type { WebSocket } from "ws";
import type { Clock } from "../contract.ts";

const pingEveryMs = 15_000;

/** Ends web sockets whose other end has fallen silent. */
export class Heartbeat {
  /** When each socket last answered a ping. */
  private readonly sockets = new Map<WebSocket, number>();
  private readonly timer = setInterval(() => this.ping(), pingEveryMs);

  constructor(
    private readonly clock: Clock,
    private readonly silentForMs: number,
  ) {}

  close() {
    clearInterval(this.timer);
  }

  watch(socket: WebSocket) {
    this.sockets.set(socket, this.clock.now());
    socket.on("pong", () => this.sockets.set(socket, this.clock.now()));
    socket.on("error", () => socket.terminate());
    socket.on("close", () => this.sockets.delete(socket));
  }

  endAll() {
    for (const socket of this.sockets.keys()) socket.terminate();
  }

  private ping() {
    for (const [socket, answeredAt] of this.sockets) {
      if (this.clock.now() - answeredAt >= this.silentForMs) socket.terminate();
      else socket.ping();
    }
  }
}
