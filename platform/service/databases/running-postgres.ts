import { type ChildProcess, fork } from "node:child_process";
import type { Socket } from "node:net";
import { nodeProgram } from "#shared/device/node-program.ts";
import { graceMs, guardGroup } from "#shared/device/process-guard.ts";
import type { TimerClock } from "../contract.ts";
import type { PostgresNews, PostgresOrder } from "./postgres-orders.ts";

/** Its start takes a moment, so it stays for who comes again. */
const idleMs = 60_000;

/** The Postgres of one database, in a process that also serves its clients: nothing they do reaches the service. */
export class RunningPostgres {
  /** Settles once nothing of it runs any more. */
  readonly ended: Promise<unknown>;
  /** False when it can't start. */
  readonly isReady: Promise<boolean>;
  isEnding = false;
  private readonly program: ChildProcess;
  private clients = 0;
  /** Sockets on their way, which stay open here as well: Node.js forgets those that a dying process was sent. */
  private readonly untaken: Socket[] = [];
  private cancelEnd = () => {};

  constructor(
    script: string,
    folder: string,
    private readonly clock: TimerClock,
  ) {
    this.program = fork(script, [folder], {
      detached: true,
      execPath: nodeProgram(),
      execArgv: [],
      stdio: ["ignore", "ignore", "inherit", "ipc"],
    });
    const release = this.program.pid ? guardGroup(this.program.pid) : () => {};
    this.ended = new Promise((resolve) => {
      this.program.once("error", resolve);
      this.program.once("exit", resolve);
    });
    this.isReady = new Promise((resolve) => {
      this.program.on("message", (news: PostgresNews) => {
        if (news === "ending") {
          this.isEnding = true;
          this.cancelEnd();
        }
        if (news === "taken") this.untaken.shift()?.destroy();
        if (news === "ending" || news === "taken") return this.tell({ kind: "heard" });
        if (news === "ready") resolve(true);
        else this.clients--;
        this.endWhenIdle();
      });
      void this.ended.then(() => resolve(false));
    });
    void this.ended.then(() => {
      this.isEnding = true;
      this.cancelEnd();
      for (const socket of this.untaken) socket.destroy();
      release();
    });
  }

  /** Hands over the socket of a client. */
  serve(socket: Socket, settings: Record<string, string>): void {
    this.clients++;
    this.untaken.push(socket);
    this.cancelEnd();
    this.tell({ kind: "serve", settings }, socket);
  }

  cancel(key: string): void {
    this.tell({ kind: "cancel", key });
  }

  /** At its end it does so by itself. */
  save(): void {
    if (!this.isEnding) this.tell({ kind: "save" });
  }

  /** Ends all connections. */
  cut(): void {
    this.tell({ kind: "cut" });
  }

  /** Ends all connections, and has it write what it holds in memory. */
  close(): void {
    this.isEnding = true;
    this.tell({ kind: "end" });
    // Once it has closed its files, it may take its time to bring them to the disk.
    const timer = setTimeout(() => this.kill(), graceMs);
    this.cancelEnd = () => clearTimeout(timer);
  }

  /** As when the power fails: the next start goes on with what was committed. */
  kill(): void {
    this.isEnding = true;
    this.program.kill("SIGKILL");
  }

  private endWhenIdle() {
    this.cancelEnd();
    if (this.clients === 0) this.cancelEnd = this.clock.after(idleMs, () => this.close());
  }

  private tell(order: PostgresOrder, socket?: Socket) {
    // It may just have ended.
    this.program.send(order, socket, { keepOpen: true }, () => {});
  }
}
