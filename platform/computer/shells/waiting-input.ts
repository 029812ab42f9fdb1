import { writeSync } from "node:fs";
import type { IPty } from "@lydell/node-pty";
import { attempt } from "#shared/attempt.ts";
import type { Insides } from "./last-output.ts";

/** A program that reads on gets a megabyte a second so. */
const retryMs = 10;

/**
 * What a program doesn't read yet waits here. The library would try without a pause, by threads that a silent disk can hold
 * up, and also once the terminal has closed, when its number may be that of another file.
 */
export function letInputWait(pty: IPty) {
  const { fd, _socket: socket } = pty as IPty & Insides;
  let waiting = Buffer.alloc(0);
  const pour = () => {
    if (socket.destroyed) return;
    // It takes what it has room for, and refuses when there is none.
    const written = attempt(() => writeSync(fd, waiting)) ?? 0;
    waiting = waiting.subarray(written);
    if (waiting.length > 0) setTimeout(pour, retryMs);
  };
  pty.write = (data) => {
    const isPouring = waiting.length > 0;
    waiting = Buffer.concat([waiting, Buffer.from(data)]);
    if (!isPouring) pour();
  };
}
