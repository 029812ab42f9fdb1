import { readSync } from "node:fs";
import type { IPty } from "@lydell/node-pty";

/** What the library keeps to itself. */
export interface Insides {
  readonly fd: number;
  readonly _socket: NodeJS.ReadStream;
}

/**
 * After the end of a program the library reads on for 200 ms, 4 kB a turn, and drops the rest. On a busy machine that is
 * what the program wrote last, so here the rest is read at once before the terminal closes.
 */
export function keepLastOutput(pty: IPty) {
  const { fd, _socket: socket } = pty as IPty & Insides;
  const destroy = socket.destroy;
  socket.destroy = (error) => {
    socket.destroy = destroy;
    for (const chunk of restOf(fd)) socket.push(chunk);
    while (socket.read() !== null);
    return socket.destroy(error);
  };
}

function* restOf(fd: number) {
  const buffer = Buffer.alloc(4096);
  try {
    for (let length = 1; length > 0; ) {
      length = readSync(fd, buffer);
      yield Buffer.from(buffer.subarray(0, length));
    }
  } catch {
    // Nothing is left.
  }
}
