import type { Stop } from "#shared/sync/engine.ts";

/** What the core needs of the process that it runs in. */
export interface Surroundings {
  now(): number;
  /** Between 0 and 1, for delays that shall differ. */
  random(): number;
  /** Runs it as soon as what waits already has had its turn. */
  soon(run: () => void): void;
  after(delayMs: number, run: () => void): Stop;
  openSocket(url: string, events: SocketEvents): SyncSocket;
}

export interface SyncSocket {
  send(text: string): void;
  /** Also ends an attempt to connect; no event comes any more. */
  close(): void;
}

export interface SocketEvents {
  opened(): void;
  received(text: string): void;
  /** Comes once, also when the connection was never made. */
  closed(): void;
}
