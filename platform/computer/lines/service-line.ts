import { randomBytes } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { WebSocket } from "ws";
import {
  type ComputerAnswer,
  type ComputerCall,
  type ComputerToService,
  computerPath,
  computerRefused,
  maxComputerMessageBytes,
  maxPiecesAhead,
  type ServerLinkPhase,
  type ServerLinkState,
  type ServiceMethods,
  type ServiceToComputer,
} from "#shared/types/computer-line.ts";
import { answerCall, type Caller } from "../calls.ts";
import type { Computer } from "../computer.ts";
import { findOwner, ServiceOwner } from "./service-owner.ts";

/** The service pings every 15 s. */
const silenceMs = 40_000;
const maxRetryMs = 30_000;
const callMs = 10_000;
/** A written file comes in one message, and no text can be much longer. */
const maxMessageBytes = 500 * 2 ** 20;
const busyBytes = 2 ** 20;

export interface ServiceAddress {
  /** The service's own address, by http or as web socket. */
  url: string;
  computerId: string;
  token: string;
  /** By such a token the service knows the computer itself, and by any other one its user. */
  isMachineToken: boolean;
}

type Metadata = Omit<Extract<ServiceToComputer, { type: "metadata-update" }>, "type">;

interface Listener {
  onPhase?(phase: ServerLinkPhase): void;
  onMetadata?(metadata: Metadata): void;
  /** The service has removed this computer. */
  onRemoved?(): void;
}

/** A call of the service that has no answer yet. */
export class RunningCall {
  readonly abort = new AbortController();
  private readonly events = new EventEmitter();
  private sent = 0;
  private taken = 0;

  /** Waits until one more piece may be on its way. */
  async nextPiece() {
    const { signal } = this.abort;
    while (this.sent - this.taken >= maxPiecesAhead) await once(this.events, "taken", { signal });
    signal.throwIfAborted();
    this.sent++;
  }

  noteTaken(count: number) {
    this.taken = count;
    this.events.emit("taken");
  }
}

/** Holds the web socket to the service, and answers what comes over it. */
export class ServiceLine implements Caller {
  private address: ServiceAddress | null = null;
  private socket: WebSocket | null = null;
  /** Whose program is at the other end. Before that is known, it learns nothing, and nobody listens to it. */
  private peerOwner: string | null = null;
  private isWelcome = false;
  private failures = 0;
  private lastTryAt = Number.NEGATIVE_INFINITY;
  private retryTimer: NodeJS.Timeout | undefined;
  private silenceTimer: NodeJS.Timeout | undefined;
  private readonly running = new Map<string, RunningCall>();
  private readonly ownCalls = new Map<string, (answer: ComputerAnswer | null) => void>();
  private callCount = 0;

  constructor(
    private readonly computer: Pick<Computer, "methods" | "report" | "forget">,
    readonly owner = new ServiceOwner(),
    private readonly listener?: Listener,
  ) {}

  get socketPhase(): ServerLinkState["socketPhase"] {
    // Where there is an address, the next try is due.
    if (!this.socket) return this.address ? "connecting" : "closed";
    return this.isWelcome ? "open" : "connecting";
  }

  get isBusy(): boolean {
    return (this.socket?.bufferedAmount ?? 0) > busyBytes;
  }

  /** What is too long must not end all else that goes over this line. */
  send(message: ComputerToService) {
    if (this.socket?.readyState !== WebSocket.OPEN) return;
    const text = JSON.stringify(message);
    const length = Buffer.byteLength(text);
    if (length <= maxComputerMessageBytes) return this.socket.send(text);
    if (message.type !== "rpc-response") return;
    const [size, limit] = [length, maxComputerMessageBytes].map((bytes) => Math.ceil(bytes / 1e6));
    const error = `The answer is too long: it has ${size} MB, and ${limit} MB can be sent at once.`;
    this.send({ type: "rpc-response", id: message.id, error });
  }

  /** Connects anew where the address differs. A token alone waits for the next connection. */
  connect(address: ServiceAddress) {
    const { address: before } = this;
    this.address = address;
    const isSame = (["url", "computerId", "isMachineToken"] as const).every((name) => {
      return before?.[name] === address[name];
    });
    if (isSame && this.socket) return;
    this.failures = 0;
    this.drop();
    // Whoever answers each refusal with another token gets no faster than this.
    this.tryAfter(Math.max(0, this.lastTryAt + 1000 - performance.now()));
  }

  close() {
    this.address = null;
    clearTimeout(this.retryTimer);
    this.drop();
  }

  /** Calls the service. Fails while there is no connection. */
  async call<Name extends keyof ServiceMethods>(
    method: Name,
    params: ServiceMethods[Name]["params"],
  ): Promise<ServiceMethods[Name]["result"]> {
    if (!this.isWelcome) throw new Error("The service can't be reached.");
    const id = `computer-${++this.callCount}`;
    const answer = await new Promise<ComputerAnswer | null>((resolve) => {
      this.ownCalls.set(id, resolve);
      setTimeout(resolve, callMs, null).unref();
      this.send({ type: "rpc", id, method, params });
    });
    this.ownCalls.delete(id);
    if (!answer) throw new Error("The service has not answered.");
    if ("error" in answer) throw new Error(answer.error);
    return answer.result as ServiceMethods[Name]["result"];
  }

  /** Why somebody would miss this computer now. Nobody looks in over a line that is broken. */
  async findViewer(): Promise<string | null> {
    const answer = await this.call("computer.findViewer", {}).catch(() => null);
    return answer?.reason ?? null;
  }

  private tryAfter(ms: number) {
    clearTimeout(this.retryTimer);
    this.retryTimer = setTimeout(() => this.open(), ms);
  }

  private open() {
    if (!this.address) return;
    const { url, computerId, token } = this.address;
    this.lastTryAt = performance.now();
    const address = url
      .replace(/^http/, "ws")
      // The service listens there alone. At "::1", the other place of this name, anybody can.
      .replace(/^ws:\/\/localhost(?=[:/]|$)/, "ws://127.0.0.1")
      .replace(/\/+$/, "");
    const socket = new WebSocket(address + computerPath, {
      handshakeTimeout: 10_000,
      maxPayload: maxMessageBytes,
      perMessageDeflate: false,
      // JSON can't pass for a request to some proxy, and masking a large file would hold up both ends.
      generateMask: (mask) => void mask.fill(0),
    });
    this.socket = socket;
    this.listener?.onPhase?.("connecting");
    this.expectNoSilence(socket);
    socket.on("upgrade", async ({ socket: peer }) => {
      const owner = await findOwner(peer);
      if (this.socket !== socket) return;
      // "close" follows, and another try.
      if (!this.owner.mayBe(owner)) return socket.terminate();
      // Who has hung up is listed no longer, and may have left calls behind. They answer no question.
      const question = randomBytes(16);
      socket.on("pong", (answer) => {
        if (this.socket === socket && question.equals(answer)) this.peerOwner = owner;
      });
      socket.ping(question);
      this.send({ type: "hello", token, computerId, report: this.computer.report });
    });
    socket.on("ping", () => this.expectNoSilence(socket));
    socket.on("message", (data) => {
      this.expectNoSilence(socket);
      if (this.peerOwner) this.receive(JSON.parse(String(data)));
    });
    // "close" follows.
    socket.on("error", () => {});
    socket.on("close", (code) => {
      if (this.socket !== socket) return;
      const reason = this.peerOwner && code;
      this.drop();
      this.tryAfter(Math.min(1000 * 2 ** this.failures++, maxRetryMs));
      this.listener?.onPhase?.(reason === computerRefused.token ? "auth-failed" : "disconnected");
      if (reason === computerRefused.computer) this.listener?.onRemoved?.();
    });
  }

  private expectNoSilence(socket: WebSocket) {
    clearTimeout(this.silenceTimer);
    this.silenceTimer = setTimeout(() => socket.terminate(), silenceMs);
  }

  /** Leaves the socket, and all that has begun on it. */
  private drop() {
    const { socket } = this;
    this.socket = null;
    this.peerOwner = null;
    this.isWelcome = false;
    clearTimeout(this.silenceTimer);
    socket?.terminate();
    for (const { abort } of this.running.values()) abort.abort();
    this.running.clear();
    for (const settle of this.ownCalls.values()) settle(null);
    this.computer.forget(this);
  }

  private receive(message: ServiceToComputer) {
    switch (message.type) {
      case "welcome":
        this.isWelcome = true;
        this.failures = 0;
        if (this.peerOwner) this.owner.note(this.peerOwner);
        this.listener?.onPhase?.("authenticated");
        return;
      case "metadata-update": {
        const { type: _, ...metadata } = message;
        this.listener?.onMetadata?.(metadata);
        return;
      }
      case "rpc":
        void this.answer(message);
        return;
      case "rpc-response":
        this.ownCalls.get(message.id)?.(message);
        return;
      case "rpc-taken":
        this.running.get(message.id)?.noteTaken(message.count);
        return;
      case "rpc-cancel":
        this.running.get(message.id)?.abort.abort();
        return;
    }
  }

  private async answer(call: ComputerCall) {
    const { id } = call;
    const { socket } = this;
    const running = new RunningCall();
    this.running.set(id, running);
    const answer = await answerCall(this.computer.methods, call, {
      caller: this,
      signal: running.abort.signal,
      sendPiece: async (data) => {
        await running.nextPiece();
        this.send({ type: "rpc-part", id, data });
      },
    });
    if (this.socket !== socket) return;
    this.running.delete(id);
    this.send(answer);
  }
}
