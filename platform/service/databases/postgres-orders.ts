/** A setting of the agent's clients, which Postgres doesn't know: no statement of theirs keeps others waiting for long. */
export const yieldsSetting = "agent.yields";

/** What the service tells the program of a database. */
export type PostgresOrder =
  /** Comes with the socket of a client that has given the password. */
  | { kind: "serve"; settings: Record<string, string> }
  /** Ends what a client has asked for. Its key is what the client was told when it came. */
  | { kind: "cancel"; key: string }
  /** Brings all that was committed to the disk, and copies it when that is due. */
  | { kind: "save" }
  /** Ends all connections. */
  | { kind: "cut" }
  /** The same, then the program. */
  | { kind: "end" }
  /** Answers "taken" and "ending". */
  | { kind: "heard" };

export type PostgresNews =
  | "ready"
  /** It has a client's socket. From the answer on the service reads nothing more of it. */
  | "taken"
  | "left"
  /** From the answer on it gets no more clients. */
  | "ending";
