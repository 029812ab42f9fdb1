import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { chmodSync, mkdirSync, renameSync } from "node:fs";
import { createServer, type Server, type Socket } from "node:net";
import { dirname } from "node:path";
import { isServed } from "#shared/device/is-served.ts";
import { readJsonLines } from "#shared/device/json-lines.ts";
import type { DeviceToProgram, ProgramToDevice } from "#shared/types/computer-line.ts";
import { answerCall, type Caller, type Methods } from "../calls.ts";
import { ProgramLine } from "./program-line.ts";

/** The socket for the programs of this device. All of them are one caller, and each hears every event. */
export class DeviceLine implements Caller {
  private readonly lines = new Map<Socket, ProgramLine>();
  private server: Server | null = null;

  constructor(
    private readonly path: string,
    private readonly methods: Methods,
    /** What each program is told first. */
    private readonly greeting: () => ProgramToDevice[],
    private readonly onProgramGone: () => void,
  ) {}

  /** The programs that can be asked. Others only listen, or wait until this program ends. */
  get programs(): ProgramLine[] {
    return [...this.lines.values()].filter(({ hasCalled }) => hasCalled);
  }

  get isBusy(): boolean {
    return [...this.lines.values()].some(({ isBusy }) => isBusy);
  }

  /** Answers false when another program serves this device already. */
  async open(): Promise<boolean> {
    mkdirSync(dirname(this.path), { recursive: true, mode: 0o700 });
    chmodSync(dirname(this.path), 0o700);
    if (await isServed(this.path)) return false;
    const server = createServer((socket) => this.add(socket));
    // The socket gets its name when it answers, to its owner alone, and in place of a dead program's.
    const draft = `${this.path}.${randomBytes(3).toString("hex")}`;
    server.listen(draft);
    await once(server, "listening");
    chmodSync(draft, 0o600);
    renameSync(draft, this.path);
    this.server = server;
    // The process may still wait for days until a silent disk has answered, and nobody else could serve the device.
    process.once("exit", () => this.close());
    return true;
  }

  send(message: ProgramToDevice) {
    const line = `${JSON.stringify(message)}\n`;
    for (const program of this.lines.values()) program.write(line);
  }

  close() {
    this.server?.close();
    for (const socket of this.lines.keys()) socket.destroy();
  }

  private add(socket: Socket) {
    const abort = new AbortController();
    const program = new ProgramLine(socket);
    this.lines.set(socket, program);
    // "close" follows.
    socket.on("error", () => {});
    socket.on("close", () => {
      this.lines.delete(socket);
      abort.abort();
      program.end();
      this.onProgramGone();
    });
    for (const message of this.greeting()) program.send(message);
    readJsonLines<DeviceToProgram>(socket, async (message) => {
      if (message.type === "ping") program.send({ type: "pong" });
      if (message.type === "rpc-response") program.receive(message);
      if (message.type !== "rpc") return;
      program.hasCalled = true;
      program.send(await answerCall(this.methods, message, { caller: this, signal: abort.signal }));
    });
  }
}
