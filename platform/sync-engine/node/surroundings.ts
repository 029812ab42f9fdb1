import { WebSocket } from "ws";
import type { SocketEvents, Surroundings, SyncSocket } from "../surroundings.ts";

/** The real time and network. */
export const nodeSurroundings: Surroundings = {
  now: () => Date.now(),
  random: () => Math.random(),
  soon: (run) => setImmediate(run),
  after(delayMs, run) {
    const timer = setTimeout(run, delayMs);
    return () => clearTimeout(timer);
  },
  openSocket: openNodeSocket,
};

export function openNodeSocket(url: string, events: SocketEvents): SyncSocket {
  const socket = new WebSocket(url);
  let isEnded = false;
  socket.on("open", () => !isEnded && events.opened());
  socket.on("message", (data) => !isEnded && events.received(String(data)));
  socket.on("error", () => {});
  socket.on("close", () => !isEnded && events.closed());
  return {
    send: (text) => socket.send(text),
    close() {
      isEnded = true;
      socket.terminate();
    },
  };
}
