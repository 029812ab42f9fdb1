/*
 * Gives the engine time, randomness, timers and sockets from the browser's globals. `soon` queues
 * a callback and posts a message to the module's own channel; each arriving message runs the
 * oldest callback, so they keep their order.
 */
import type { SocketEvents, Surroundings, SyncSocket } from "../surroundings.ts";

const turns = new MessageChannel();
const waiting: (() => void)[] = [];
turns.port1.onmessage = () => waiting.shift()?.();

export const workerSurroundings: Surroundings = {
  now: () => Date.now(),
  random: () => Math.random(),
  // A message to oneself: browsers hold timers back that start one another.
  soon(run) {
    waiting.push(run);
    turns.port2.postMessage(null);
  },
  after(delayMs, run) {
    const timer = setTimeout(run, delayMs);
    return () => clearTimeout(timer);
  },
  openSocket,
};

function openSocket(url: string, events: SocketEvents): SyncSocket {
  const socket = new WebSocket(url);
  socket.onopen = () => events.opened();
  socket.onmessage = ({ data }) => events.received(data);
  socket.onclose = () => events.closed();
  return {
    send: (text) => socket.send(text),
    close() {
      // Handlers go first, so that a close asked for here is not reported through `closed`.
      socket.onopen = socket.onmessage = socket.onclose = null;
      socket.close();
    },
  };
}
