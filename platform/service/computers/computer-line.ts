import type { PlayedAnswer } from "#shared/device/played-answers.ts";
import type { AppEvent, AppMethods } from "#shared/types/app-preview.ts";
import type { BrowserImportMethods } from "#shared/types/browser-import.ts";
import type { BrowserProcedure, BrowserProcedures } from "#shared/types/browser-procedures.ts";
import type {
  ComputerFileChange,
  ComputerMethods,
  ComputerToService,
  ServiceToComputer,
  setAnswerMethod,
  UpdateMethods,
} from "#shared/types/computer-line.ts";
import type { AppUpdateMethods } from "#shared/types/updates.ts";
import type { TimerClock } from "../contract.ts";
import { Refusal } from "../refusal.ts";
import { PendingCall } from "./pending-call.ts";

export interface CallOptions {
  /** How long the computer may take to say something. */
  timeoutMs?: number;
  /** Ends the call on the computer too. */
  signal?: AbortSignal;
}

/** What the service asks by itself. */
interface CalledMethods
  extends AppMethods,
    BrowserImportMethods,
    BrowserMethods,
    ComputerMethods,
    AppUpdateMethods,
    UpdateMethods {
  [setAnswerMethod]: { params: PlayedAnswer; result: null };
}

/** Pages of other spaces are hidden, and the program's own ones from the agent. */
type BrowserMethods = {
  [Name in BrowserProcedure]: {
    params: BrowserProcedures[Name]["params"] & { spaceId: string; isByAgent?: boolean };
    result: BrowserProcedures[Name]["answer"];
  };
};

type Answer = Extract<ComputerToService, { type: "rpc-response" }>;

/** The base64 of a part of a file, as the bytes that came. */
export interface Piece {
  type: "rpc-part";
  id: string;
  data: Buffer;
}

type WatchEvent = Extract<ComputerToService, { type: "watch-event" }>;

/** What a shell tells those who follow it. */
export type ShellEvent = Extract<ComputerToService, { type: `terminal.${string}` }>;

const defaultTimeoutMs = 30_000;

/** The connection to the program of one computer. */
export class ComputerLine {
  isOpen = true;
  /** The computer is this machine, and its program runs as the user of the service. So its ports can be reached. */
  isHere = false;
  private readonly calls = new Map<string, PendingCall<Answer | Piece>>();
  private readonly watches = new Map<string, (change: ComputerFileChange) => void>();
  private readonly questions = new Map<string, (answer: Answer | null) => void>();
  private hearShell: (event: ShellEvent) => void = () => {};
  private hearApp: (event: AppEvent) => void = () => {};
  private lastId = 0;

  constructor(
    readonly computerId: string,
    /** The program came with a machine token, and not with the API token of its user. */
    readonly hasMachineToken: boolean,
    readonly send: (message: ServiceToComputer) => void,
    private readonly clock: TimerClock,
    /** Ends the connection, for the reason that this code stands for. */
    readonly hangUp: (code: number) => void = () => {},
  ) {}

  /** Answers the result of a method as a whole. */
  async call<Name extends keyof CalledMethods>(
    method: Name,
    params: CalledMethods[Name]["params"],
    options?: CallOptions,
  ): Promise<CalledMethods[Name]["result"]> {
    const reply = this.stream(method, params, options);
    const pieces: Buffer[] = [];
    for (;;) {
      const { done, value } = await reply.next();
      if (!done) pieces.push(value);
      else
        return method === "fs.read"
          ? { data: Buffer.concat(pieces).toString("latin1"), ...(value as object) }
          : (value as CalledMethods[Name]["result"]);
    }
  }

  /** Yields the base64 of a file piece by piece, and answers the rest of the result. Who leaves early ends the call. */
  async *stream(
    method: string,
    params: unknown,
    { timeoutMs = defaultTimeoutMs, signal }: CallOptions = {},
  ): AsyncGenerator<Buffer, unknown> {
    const unwanted = new Refusal(503, "Nobody waits for this any more.");
    if (signal?.aborted) throw unwanted;
    // Nothing would ever end it.
    if (!this.isOpen) throw lineLost();
    const id = String(++this.lastId);
    const call = new PendingCall<Answer | Piece>(this.clock);
    const abort = () => call.fail(unwanted);
    signal?.addEventListener("abort", abort);
    this.calls.set(id, call);
    let isAnswered = false;
    try {
      this.send({ type: "rpc", id, method, params });
      for (let count = 1; ; count++) {
        const reply = await call.next(timeoutMs);
        if (reply.type === "rpc-response") {
          isAnswered = true;
          if ("error" in reply) throw new Refusal(422, reply.error);
          return reply.result;
        }
        yield reply.data;
        this.send({ type: "rpc-taken", id, count });
      }
    } finally {
      this.calls.delete(id);
      signal?.removeEventListener("abort", abort);
      if (!isAnswered) this.send({ type: "rpc-cancel", id });
    }
  }

  /** The file whose base64 `stream` yields. */
  async *streamBytes(method: string, params: unknown): AsyncGenerator<Buffer> {
    for await (const piece of this.stream(method, params)) {
      yield Buffer.from(piece.toString("latin1"), "base64");
    }
  }

  /**
   * Calls a method without waiting. The answer is handed over before anything is heard that the computer has said after
   * it; null when the connection ends first.
   */
  ask(method: string, params: object, onAnswer: (answer: Answer | null) => void = () => {}): void {
    const id = String(++this.lastId);
    this.questions.set(id, onAnswer);
    this.send({ type: "rpc", id, method, params });
  }

  /** There is one listener for all shells. */
  onShell(listener: (event: ShellEvent) => void): void {
    this.hearShell = listener;
  }

  /** There is one listener for all apps. */
  onApp(listener: (event: AppEvent) => void): void {
    this.hearApp = listener;
  }

  /** Hears of what a watch of this name sees. */
  onFileChange(watchId: string, listener: (change: ComputerFileChange) => void): void {
    this.watches.set(watchId, listener);
  }

  receive(message: Answer | Piece | WatchEvent | ShellEvent | AppEvent) {
    switch (message.type) {
      case "watch-event":
        return this.watches.get(message.watchId)?.(message.event);
      case "rpc-part":
        return this.calls.get(message.id)?.add(message);
      case "rpc-response":
        this.calls.get(message.id)?.add(message);
        this.questions.get(message.id)?.(message);
        this.questions.delete(message.id);
        return;
      case "app.state":
      case "app.built":
      case "app.config-changed":
      case "app.files-changed":
      case "app.run":
        return this.hearApp(message);
      default:
        return this.hearShell(message);
    }
  }

  /** The program is gone. */
  end(): void {
    this.isOpen = false;
    for (const call of this.calls.values()) call.fail(lineLost());
    const unanswered = [...this.questions.values()];
    this.questions.clear();
    for (const onAnswer of unanswered) onAnswer(null);
  }
}

function lineLost(): Refusal {
  return new Refusal(503, "The connection to the computer was lost.");
}
