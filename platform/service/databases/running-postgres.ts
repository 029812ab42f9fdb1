import { once } from "node:events";
import { Worker } from "node:worker_threads";

/** Ends a statement that is half sent, and undoes its transaction. */
const GIVE_UP = Buffer.from("S\0\0\0\x04Q\0\0\0\x0dROLLBACK\0", "latin1");

/** The Postgres of one database, in a worker of its own. All its clients share the one session that it has. */
export class RunningPostgres {
  /** Settles once nothing of it runs any more. */
  readonly ended: Promise<unknown>;
  /** Known once it is ready; null when it can't start. */
  readonly version: Promise<string | null>;
  isEnding = false;
  private readonly worker: Worker;
  private lastTurn: Promise<void> = Promise.resolve();

  constructor(script: string, folder: string) {
    this.worker = new Worker(script, { workerData: folder });
    this.worker.setMaxListeners(0);
    this.worker.on("error", (error) => {
      this.isEnding = true;
      console.error("A database has failed:", error.message);
    });
    this.ended = new Promise((resolve) => this.worker.once("exit", resolve));
    this.version = new Promise((resolve) => {
      this.worker.once("message", resolve);
      void this.ended.then(() => resolve(null));
    });
  }

  /** Has it write what it holds in memory, and end. */
  close(): void {
    this.isEnding = true;
    this.worker.postMessage(null);
  }

  /** As when the power fails: the next start goes on with what was committed. */
  kill(): void {
    this.isEnding = true;
    void this.worker.terminate();
  }

  /** Waits until no other client is at work. The answer ends the turn. */
  async takeTurn(): Promise<() => void> {
    const before = this.lastTurn;
    let end = () => {};
    this.lastTurn = new Promise((resolve) => {
      end = resolve;
    });
    await before;
    return end;
  }

  /** Only for who has the turn. Rejects when Postgres fails. */
  async ask(message: Uint8Array): Promise<Uint8Array> {
    const answer = once(this.worker, "message");
    // A copy, since the whole buffer behind a view would go.
    this.worker.postMessage(Uint8Array.from(message));
    return (await answer)[0];
  }
}

/** What one client does there. In a transaction, or between the messages of one statement, it keeps its turn. */
export class PostgresSession {
  private endTurn: (() => void) | null = null;
  private working: Promise<unknown> = Promise.resolve();

  constructor(readonly postgres: RunningPostgres) {}

  run(message: Uint8Array): Promise<Uint8Array> {
    const answer = this.runInTurn(message);
    this.working = answer.catch(() => {});
    return answer;
  }

  /** Undoes the transaction in which the client has left. */
  async close(): Promise<void> {
    await this.working;
    if (!this.endTurn || this.postgres.isEnding) return;
    await this.postgres.ask(GIVE_UP);
    this.endTurn();
  }

  private async runInTurn(message: Uint8Array): Promise<Uint8Array> {
    this.endTurn ??= await this.postgres.takeTurn();
    const answer = await this.postgres.ask(message);
    if (isReadyForAnybody(answer)) {
      this.endTurn();
      this.endTurn = null;
    }
    return answer;
  }
}

/** The last message is "ready for query", and says that there is no transaction. */
function isReadyForAnybody(answer: Uint8Array): boolean {
  return Buffer.from(answer.slice(-6)).toString("latin1") === "Z\0\0\0\x05I";
}
