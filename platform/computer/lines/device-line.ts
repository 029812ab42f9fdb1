import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { chmodSync, mkdirSync, renameSync } from "node:fs";
import { createServer, type Server, type Socket } from "node:net";
import { dirname } from "node:path";
import { isServed } from "#shared/device/is-served.ts";
import { readJsonLines } from "#shared/device/json-lines.ts";
import type { DeviceToProgram, ProgramToDevice } from "#shared/types/computer-line.ts";
import { answerCall, type Caller, type Methods } from "../calls.ts";

const BUSY_BYTES = 4 * 2 ** 20;

/** The socket for the programs of this device. All of them are one caller, and each hears every event. */
export class DeviceLine implements Caller {
  private readonly sockets = new Set<Socket>();
  private server: Server | null = null;

  constructor(
    private readonly path: string,
    private readonly methods: Methods,
    /** What each program is told first. */
    private readonly greeting: () => ProgramToDevice[],
  ) {}

  get isBusy(): boolean {
    return [...this.sockets].some(({ writableLength }) => writableLength > BUSY_BYTES);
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
    return true;
  }

  send(message: ProgramToDevice) {
    const line = `${JSON.stringify(message)}\n`;
    for (const socket of this.sockets) socket.write(line);
  }

  /** Ends all connections after what was said on them; new ones may come. */
  hangUp() {
    for (const socket of this.sockets) socket.end();
  }

  close() {
    this.server?.close();
    for (const socket of this.sockets) socket.destroy();
  }

  private add(socket: Socket) {
    const abort = new AbortController();
    const write = (message: ProgramToDevice) => {
      if (socket.writable) socket.write(`${JSON.stringify(message)}\n`);
    };
    this.sockets.add(socket);
    // "close" follows.
    socket.on("error", () => {});
    socket.on("close", () => {
      this.sockets.delete(socket);
      abort.abort();
    });
    for (const message of this.greeting()) write(message);
    readJsonLines<DeviceToProgram>(socket, async (message) => {
      if (message.type === "ping") write({ type: "pong" });
      if (message.type !== "rpc") return;
      write(await answerCall(this.methods, message, { caller: this, signal: abort.signal }));
    });
  }
}
