export interface DaemonStatus {
  connected: boolean;
  /** What the daemon last said of itself. */
  metadata: Record<string, unknown> | null;
  bootstrapError: Record<string, unknown> | null;
}

/** A page's line to the daemon of this device. Every page hears every answer, and knows its own by the id. */
export interface ComputerBridge {
  send(call: { type: "rpc"; id: string; method: string; params?: unknown }): void;
  onMessage(listener: (message: { type: string } & Record<string, unknown>) => void): () => void;
}
