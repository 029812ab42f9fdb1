import { existsSync, readFileSync } from "node:fs";
import { connect, type Socket } from "node:net";
import { join } from "node:path";
import { attempt } from "#shared/attempt.ts";
import { readJsonLines } from "#shared/device/json-lines.ts";
import { listOf, recordOf } from "#shared/json.ts";
import { Listeners } from "#shared/runtime/ground/stores/listeners.ts";
import { toError } from "#shared/to-error.ts";
import {
  type AgentNotification,
  type ComputerAnswer,
  type ComputerCall,
  type DeviceToProgram,
  type ProgramToDevice,
  sessionVariables,
} from "#shared/types/computer-line.ts";
import type { DaemonMessage, DaemonStatus } from "#shared/types/daemon.ts";
import { daemonAway } from "#shared/types/failure-codes.ts";
import type { Clock } from "../clock.ts";
import type { InstallationTask, RunDeviceProgram } from "./device-program.ts";

/** While the program comes up, and after it has hung up. */
const retryMs = 200;

/**
 * The first page still loads its data, and that comes before the program. And where the program of another desktop
 * program has ended, that one is to be the first to start it again.
 */
const firstStartMs = 2000;
const restartDelayMs = 1000;
const maxRestartMs = 30_000;

/** An installed program starts with the machine, which this one need not wait for. */
const repairMs = 10_000;

/** A program that has lived for so long did not fail because of how it was started. */
const soundMs = 10_000;

const maxWaitingLines = 200;

/** Who wants to quit waits for the names of what runs. */
const namesMs = 500;

/** Begins the ids of the shell's own calls. */
const ownCall = "main-";

type LocalMethod = (params: Record<string, unknown>) => unknown;

/**
 * The shell's line to the program that is this device, the local daemon. It carries the calls of pages there, and tells
 * every window what the daemon says. Where none answers it starts one, and again whenever that has ended.
 */
export class DaemonLink {
  /** What the shell itself answers, to pages and to the daemon. */
  readonly localMethods = new Map<string, LocalMethod>();

  private readonly connected = new Listeners<void>();
  private readonly notified = new Listeners<AgentNotification>();
  private isOpen = false;
  private isAwaited = false;
  /** Null while nobody answers. */
  private socket: Socket | null = null;
  private metadata: DaemonStatus["metadata"] = null;
  private bootstrapError: DaemonStatus["bootstrapError"] = null;
  private snapshot: DaemonStatus["snapshot"] = null;
  private isRunning = false;
  /** Whether the daemon that runs has answered since its start. */
  private hasAnswered = false;
  /** How many daemons in a row have ended soon. */
  private failures = 0;
  private readonly waitingLines: string[] = [];
  private readonly ownCalls = new Map<string, (answer: ComputerAnswer) => void>();
  private callCount = 0;

  constructor(
    /** Where the files of this device lie that all its desktop programs share. */
    private readonly home: string,
    private readonly clock: Clock,
    private readonly runProgram: RunDeviceProgram,
    private readonly tellPages: (message: DaemonMessage) => void,
  ) {}

  get status(): DaemonStatus {
    const { metadata, bootstrapError, snapshot } = this;
    return { connected: this.socket !== null, metadata, bootstrapError, snapshot };
  }

  /** As the daemon keeps it, which may not run yet. */
  get machineToken(): string | null {
    const file = join(this.home, "daemon", "machine-token");
    return attempt(() => readFileSync(file, "utf8")) || null;
  }

  /**
   * For when a window shows its page. The line is kept from then on, as long as the shell runs. A page that can show
   * nothing without the daemon awaits it.
   */
  open({ isAwaited = false } = {}) {
    if (this.isOpen) return;
    this.isOpen = true;
    this.isAwaited = isAwaited;
    this.connect();
    this.clock.after(repairMs, async () => {
      const isInstalled = existsSync(join(this.home, "daemon", "start.sh"));
      const obstacle = isInstalled && (await this.change("repair"));
      if (obstacle) this.noteFailedStart(obstacle);
    });
  }

  /** Each time that the daemon can be told something again. */
  onConnect(listener: () => void) {
    return this.connected.add(listener);
  }

  onNotification(listener: (notification: AgentNotification) => void) {
    return this.notified.add(listener);
  }

  /** Has the system start the program from now on, or no longer. Answers what is in the way. */
  change(task: InstallationTask): Promise<string | null> {
    return this.runProgram(this.home, task);
  }

  /** Rejects with the daemon's own text, or when there is no answer in time. */
  call(method: string, params: object = {}, timeoutMs = 5000): Promise<unknown> {
    const id = `${ownCall}${++this.callCount}`;
    return new Promise((resolve, reject) => {
      const settle = (answer: ComputerAnswer) => {
        cancelTimer();
        this.ownCalls.delete(id);
        if ("error" in answer) reject(new Error(answer.error));
        else resolve(answer.result);
      };
      const late: ComputerAnswer = { type: "rpc-response", id, error: `RPC timeout: ${method}` };
      const cancelTimer = this.clock.after(timeoutMs, () => settle(late));
      this.ownCalls.set(id, settle);
      this.send({ type: "rpc", id, method, params });
    });
  }

  /** What runs in the terminals that end with this program. A daemon that others have started lives on. */
  async listEndingShells(): Promise<string[]> {
    const terminals = (this.isRunning && this.snapshot?.terminals) || [];
    if (terminals.length === 0) return [];
    const commands = await this.call("terminal.listCommands", {}, namesMs).catch(() => null);
    return listOf(commands ?? terminals.map(({ name }) => name)).map(String);
  }

  /** Every window hears the answer. */
  async relay(call: ComputerCall) {
    if (this.localMethods.has(call.method)) return this.tellPages(await this.answer(call));
    if (this.socket) return this.send(call);
    this.tellPages({ type: "rpc-response", id: call.id, error: daemonAway });
  }

  private connect() {
    const socket = connect(join(this.home, "daemon", "daemon.sock"));
    socket.once("connect", () => this.noteConnected(socket));
    // "close" follows.
    socket.on("error", () => {});
    socket.once("close", () => {
      if (this.socket === socket) this.noteClosed();
      else this.awaitProgram();
    });
    readJsonLines<ProgramToDevice>(socket, (message) => this.receive(message));
  }

  private send(message: DeviceToProgram) {
    const line = `${JSON.stringify(message)}\n`;
    if (this.socket) this.socket.write(line);
    else if (this.waitingLines.length < maxWaitingLines) this.waitingLines.push(line);
  }

  private noteConnected(socket: Socket) {
    this.socket = socket;
    this.hasAnswered = true;
    this.bootstrapError = null;
    for (const line of this.waitingLines.splice(0)) socket.write(line);
    this.tellStatus();
    const variables = Object.fromEntries(sessionVariables.map((name) => [name, process.env[name]]));
    // A daemon that this program has started knows them, and not the method.
    this.call("computer.joinSession", { variables }).catch(() => {});
    this.connected.send();
  }

  /** The daemon may live on: it also ends the line when its user has taken its token back. */
  private noteClosed() {
    this.socket = null;
    this.snapshot = null;
    this.tellStatus();
    this.clock.after(retryMs, () => this.connect());
  }

  private tellStatus() {
    this.tellPages({ type: "daemon-status", connected: this.socket !== null });
  }

  private async receive(message: ProgramToDevice) {
    switch (message.type) {
      case "pong":
        return;
      case "rpc":
        return this.send(await this.answer(message));
      case "rpc-response":
        // An answer that comes too late is for nobody.
        if (message.id.startsWith(ownCall)) return this.ownCalls.get(message.id)?.(message);
        break;
      case "notify:push":
        return this.notified.send(message);
      case "metadata-update": {
        const { type: _, ...metadata } = message;
        this.metadata = metadata;
        break;
      }
      case "current-device-state":
        this.snapshot = message;
        break;
    }
    this.tellPages(message);
  }

  private async answer({ id, method, params }: ComputerCall): Promise<ComputerAnswer> {
    try {
      const run = this.localMethods.get(method);
      if (!run) throw new Error(`Unknown local method: ${method}`);
      return { type: "rpc-response", id, result: await run(recordOf(params)) };
    } catch (error) {
      return { type: "rpc-response", id, error: toError(error).message };
    }
  }

  /** Nobody answers. */
  private awaitProgram() {
    if (this.isRunning) return this.clock.after(retryMs, () => this.connect());
    const restartMs = Math.min(restartDelayMs * 2 ** (this.failures - 1), maxRestartMs);
    const firstMs = this.isAwaited ? 0 : firstStartMs;
    this.isAwaited = false;
    return this.clock.after(this.failures ? restartMs : firstMs, () => {
      void this.run();
      this.connect();
    });
  }

  private async run() {
    const startedAt = this.clock.now;
    this.isRunning = true;
    this.hasAnswered = false;
    const reason = await this.runProgram(this.home);
    this.isRunning = false;
    // Without a reason it has found another that serves this device.
    if (reason === null) this.failures = 0;
    else if (this.clock.now - startedAt < soundMs) this.failures++;
    else this.failures = 1;
    if (reason && !this.hasAnswered) this.noteFailedStart(reason);
  }

  private noteFailedStart(message: string) {
    // Pages report each one that they hear of.
    if (this.bootstrapError?.message === message) return;
    console.warn(`The program of this device does not start: ${message}`);
    const error = { message, stack: null, platform: process.platform, ts: this.clock.now };
    this.bootstrapError = error;
    this.tellPages({ type: "daemon-bootstrap-error", error });
  }
}
