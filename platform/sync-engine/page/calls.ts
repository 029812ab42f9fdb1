import { byColumn, byRow } from "./result-columns.ts";

/** Where messages go to and come from: one end of a message channel, or a broadcast channel of just two. */
export type Line = MessagePort | BroadcastChannel;

interface Call {
  type: "call";
  id: number;
  name: string;
  args: unknown[];
  /** Nobody waits for the answer. */
  isNotice: boolean;
}

type Message =
  | Call
  | { type: "result"; id: number; value: unknown }
  | { type: "failure"; id: number; error: unknown };

interface WaitingCall {
  resolve(value: unknown): void;
  reject(error: unknown): void;
}

/** The language looks for them in what is awaited or written as JSON. */
const languageHooks: readonly PropertyKey[] = ["then", "toJSON"];

/**
 * One end of a line over which two objects call each other's methods. Every call gives a promise, which
 * never settles when the other end is gone. That of a notice settles at once, as it has no answer.
 */
export class CallLine<Remote extends object> {
  /** Stands for the object that the other end serves. */
  readonly remote: Remote;
  private readonly waiting = new Map<number, WaitingCall>();
  private lastId = 0;
  private isClosed = false;

  constructor(
    private readonly line: Line,
    private readonly notices: readonly string[] = [],
  ) {
    this.remote = new Proxy({} as Remote, {
      get: (_, name) =>
        languageHooks.includes(name)
          ? undefined
          : (...args: unknown[]) => this.call(String(name), args),
    });
  }

  /** Takes calls and results from now on. */
  serve(local: object) {
    this.line.onmessage = ({ data }: MessageEvent<Message>) => {
      if (data.type === "call") return void this.answer(local, data);
      const call = this.waiting.get(data.id);
      this.waiting.delete(data.id);
      if (data.type === "result") call?.resolve(byRow(data.value));
      else call?.reject(data.error);
    };
  }

  /** Ends the line; whatever either side still says is lost. */
  close() {
    this.isClosed = true;
    this.line.close();
  }

  private call(name: string, args: unknown[]) {
    const id = ++this.lastId;
    const isNotice = this.notices.includes(name);
    this.say({ type: "call", id, name, args: args.map((value) => this.packed(value)), isNotice });
    if (isNotice) return Promise.resolve();
    return new Promise((resolve, reject) => {
      this.waiting.set(id, { resolve, reject });
    });
  }

  private async answer(local: object, { id, name, args, isNotice }: Call) {
    try {
      const method: (...args: unknown[]) => unknown = Reflect.get(local, name);
      const value = await method.apply(local, args.map(byRow));
      if (!isNotice) this.say({ type: "result", id, value: this.packed(value) });
    } catch (error) {
      if (!isNotice) this.say({ type: "failure", id, error });
    }
  }

  /** Only the page's own worker is sure to be of its build. */
  private packed(value: unknown): unknown {
    return this.line instanceof MessagePort ? byColumn(value) : value;
  }

  /** A closed broadcast channel would throw. */
  private say(message: Message) {
    if (!this.isClosed) this.line.postMessage(message);
  }
}
