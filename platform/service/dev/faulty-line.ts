import type { Faults } from "./faults.ts";

/** A connection that stays open, such as a web socket. */
interface Line {
  send(text: string, onSent: () => void): void;
  terminate(): void;
}

/**
 * Sends the service's messages on a line, each of which counts as an answer of its path for the faults:
 * one that is lost or has a status ends the connection.
 */
export class FaultyLine {
  /** Keeps the order when a message is held back. */
  private last: Promise<void> = Promise.resolve();

  constructor(
    private readonly line: Line,
    private readonly path: string,
    private readonly faults: Faults,
  ) {}

  /** Resolves when the text has left, or the connection has ended. */
  send(text: string): Promise<void> {
    const fault = this.faults.take("GET", this.path);
    const held = fault && this.faults.hold(fault, "GET", this.path);
    this.last = this.last.then(async () => {
      await held;
      if (fault?.lose || fault?.status !== undefined) this.line.terminate();
      else await new Promise<void>((resolve) => this.line.send(text, () => resolve()));
    });
    return this.last;
  }
}
