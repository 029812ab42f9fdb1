import type { CurrentDeviceSnapshot, ProgramToDevice } from "./computer-line.ts";

/** What a page hears: what the daemon says, and what the shell says of it. */
export type DaemonMessage =
  | ProgramToDevice
  | { type: "daemon-status"; connected: boolean }
  /** It could not be started. */
  | { type: "daemon-bootstrap-error"; error: Record<string, unknown> };

export interface DaemonStatus {
  connected: boolean;
  /** What the daemon last said of itself. */
  metadata: Record<string, unknown> | null;
  bootstrapError: Record<string, unknown> | null;
  /** What it has told last of all that runs here, for a page that comes later. */
  snapshot?: CurrentDeviceSnapshot | null;
}

/** A page's line to the daemon of this device. Every page hears every answer, and knows its own by the id. */
export interface ComputerBridge {
  send(call: { type: "rpc"; id: string; method: string; params?: unknown }): void;
  onMessage(listener: (message: { type: string } & Record<string, unknown>) => void): () => void;
  /** A file of this device by its whole path, without the daemon. */
  openFile?(path: string): Promise<File>;
}
