import type { WebSocket } from "ws";

const pingEveryMs = 15_000;

/** Ends web sockets whose other end has fallen silent. */
export class Heartbeat {
  /** How many beats each has been silent for. By the clock, all would have been while the machine slept. */
  private readonly sockets = new Map<WebSocket, number>();
  private readonly timer = setInterval(() => this.ping(), pingEveryMs);

  constructor(private readonly silentForMs: number) {}

  close() {
    clearInterval(this.timer);
  }

  watch(socket: WebSocket) {
    this.sockets.set(socket, 0);
    socket.on("pong", () => this.sockets.set(socket, 0));
    socket.on("error", () => socket.terminate());
    socket.on("close", () => this.sockets.delete(socket));
  }

  endAll() {
    for (const socket of this.sockets.keys()) socket.terminate();
  }

  private ping() {
    for (const [socket, count] of this.sockets) {
      const beats = count + 1;
      this.sockets.set(socket, beats);
      if (beats * pingEveryMs >= this.silentForMs) socket.terminate();
      else socket.ping();
    }
  }
}
