import { spawn } from "node:child_process";
import { EventEmitter } from "node:events";
import { nodeProgram } from "#shared/device/node-program.ts";
import type { ComputerToService } from "#shared/types/computer-line.ts";
import { ComputerLine } from "../../computers/computer-line.ts";
import { KeptProgram } from "../../kept-program.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";
import { until } from "../../until.ts";

type Parts = Pick<ServiceParts, "clock" | "computerScript" | "releaseFolders" | "settings">;

const patienceMs = 15_000;

/** The program in which released apps run. It is no computer, but speaks as one. */
export class ReleaseProgram {
  private line: ComputerLine | null = null;
  private readonly program: KeptProgram | null;
  private readonly events = new EventEmitter().setMaxListeners(0);

  constructor(private readonly parts: Parts) {
    const { clock, computerScript, releaseFolders, settings } = parts;
    const prepare = async (script: string) => {
      await releaseFolders.handOutHomes();
      return () => this.spawn(script);
    };
    this.program =
      computerScript && settings.computers !== "off"
        ? new KeptProgram(() => prepare(computerScript), clock)
        : null;
  }

  /** Calls back with each new line. There is another one after the program has ended by itself. */
  onStart(listener: (line: ComputerLine) => void): void {
    this.events.on("started", listener);
  }

  onEnd(listener: () => void): void {
    this.events.on("ended", listener);
  }

  switchOn(): void {
    this.program?.switchOn();
  }

  async switchOff(): Promise<void> {
    await this.program?.switchOff();
  }

  /** Not where the service has no program for it, or may run none. */
  get canRun(): boolean {
    return this.program !== null;
  }

  /** Null while it does not run. */
  get current(): ComputerLine | null {
    return this.line;
  }

  /** Starts the program if it has to. */
  async reach(): Promise<ComputerLine> {
    this.switchOn();
    const isOver = () => this.line !== null || !this.canRun;
    await until(isOver, this.events, "started", this.parts.clock, patienceMs);
    if (!this.line) throw new Refusal(503, "This service can run no apps now.");
    return this.line;
  }

  private spawn(script: string) {
    const { root } = this.parts.releaseFolders;
    // It ends with the channel, however the service ends.
    const child = spawn(nodeProgram(), [script, "--releases", "--home", root], {
      stdio: ["ignore", "ignore", "inherit", "ipc"],
      detached: true,
    });
    const send = (message: object) => void (child.connected && child.send(message, () => {}));
    const line = new ComputerLine("releases", true, send, this.parts.clock);
    line.isHere = true;
    child.on(
      "message",
      (
        message: Exclude<
          ComputerToService,
          { type: "app-update" | "browser-tabs" | "hello" | "report" | "rpc" }
        >,
      ) =>
        line.receive(
          message.type === "rpc-part"
            ? { ...message, data: Buffer.from(message.data, "latin1") }
            : message,
        ),
    );
    child.once("spawn", () => {
      this.line = line;
      this.events.emit("started", line);
    });
    child.once("close", () => {
      line.end();
      if (this.line !== line) return;
      this.line = null;
      this.events.emit("ended");
    });
    return child;
  }
}
