import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.d.ts";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

interface Message {
  id?: number;
  sessionId?: string;
  method: string;
  params: unknown;
  result?: unknown;
  error?: { message: string };
}

type Listener = (...params: unknown[]) => void;

interface Answer {
  method: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** Shorter messages take no time to read. */
const largeSize = 0x40000;

/** At a longer one Chromium closes the pipe, and nothing of it answers any more. */
const longestMessageBytes = 100 * 1024 * 1024;

/** The page, frame or worker has closed before it answered. Users close them at any time, so it is no fault. */
export class TargetGone extends Error {
  constructor(method: string) {
    super(`${method}: the target is gone`);
  }
}

/** Chromium's DevTools protocol over the two pipes that it was started with. */
export class DevTools {
  /** Chromium as a whole. Every page, frame and worker has a session of its own beside it. */
  readonly browser = new DevToolsSession((message) => this.write(message));
  /** Chromium itself has ended, and everything in it. */
  isClosed = false;
  private readonly sessions = new Map<string, DevToolsSession>();
  private unfinished: Buffer[] = [];

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    // What is written while Chromium ends has no reader any more.
    output.on("error", () => {});
    input.on("data", (data: Buffer) => this.read(data));
    input.on("close", () => {
      this.isClosed = true;
      for (const session of this.sessions.values()) session.end();
      this.browser.end();
    });
  }

  session(id: string): DevToolsSession {
    let session = this.sessions.get(id);
    if (!session) {
      session = new DevToolsSession((message) => this.write({ ...message, sessionId: id }), id);
      this.sessions.set(id, session);
    }
    return session;
  }

  private write(message: object) {
    const text = `${JSON.stringify(message)}\0`;
    if (Buffer.byteLength(text) >= longestMessageBytes) throw new Error("This is too large.");
    this.output.write(text);
  }

  /** Messages end with a zero byte, wherever the pipe cuts them. */
  private read(data: Buffer) {
    let start = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      const bytes = Buffer.concat([...this.unfinished, data.subarray(start, end)]);
      this.unfinished = [];
      start = end + 1;
      let message: Message | undefined;
      try {
        message = parse(bytes);
        const session = message.sessionId ? this.sessions.get(message.sessionId) : this.browser;
        session?.receive(message);
      } catch (error) {
        // A fault of the shell's listeners, or too long a text, must not cost the messages behind this one.
        queueMicrotask(() => {
          throw error;
        });
      }
      if (message?.method === "Target.detachedFromTarget") {
        const { sessionId } = message.params as { sessionId: string };
        this.sessions.get(sessionId)?.end();
        this.sessions.delete(sessionId);
      }
    }
    if (start < data.length) this.unfinished.push(data.subarray(start));
  }
}

/**
 * With a request that waits Chromium tells all that it sends, twice. That takes long to read, and of a video it is longer
 * than a text can be. So it is left out, but where the program sends it itself: for documents, and in sessions of pages.
 */
function parse(bytes: Buffer): Message {
  const isLarge = bytes.length > largeSize;
  const isPaused = isLarge && bytes.subarray(0, 64).includes('"Fetch.requestPaused"');
  // Within a text each quotation mark has a backslash before it, so only names are found.
  const entries = isPaused ? bytes.indexOf(',"postDataEntries":[') : -1;
  if (entries >= 0) {
    const text = bytes.subarray(0, entries).indexOf('},"postData":"');
    const before = bytes.subarray(0, text < 0 ? entries : text + 1);
    const after = bytes.subarray(bytes.indexOf("]", entries) + 1);
    const message = JSON.parse(`${before}${after}`);
    if (!message.sessionId && message.params.resourceType !== "Document") return message;
  }
  return JSON.parse(bytes.toString());
}

export class DevToolsSession {
  private readonly answers = new Map<number, Answer>();
  private readonly listeners = new Map<string, Set<Listener>>();
  private listenToAll: ((method: string, params: unknown) => void) | null = null;
  private lastId = 0;
  private hasEnded = false;
  private tellEnd: () => void = () => {};
  /** Resolves when the target or Chromium itself is gone. */
  readonly ended = new Promise<void>((resolve) => {
    this.tellEnd = resolve;
  });

  constructor(
    private readonly write: (message: object) => void,
    readonly sessionId?: string,
  ) {}

  send<Method extends keyof Commands>(
    method: Method,
    ...[params]: Commands[Method]["paramsType"]
  ): Promise<Commands[Method]["returnType"]> {
    if (this.hasEnded) return Promise.reject(new TargetGone(method));
    return new Promise((resolve, reject) => {
      const id = ++this.lastId;
      this.write({ id, method, params });
      this.answers.set(id, { method, resolve: resolve as Answer["resolve"], reject });
    });
  }

  /** For what has no answer worth waiting for; a target that is gone by then needs nothing more. */
  tell<Method extends keyof Commands>(method: Method, ...params: Commands[Method]["paramsType"]) {
    this.send(method, ...params).catch(() => {});
  }

  on<Name extends keyof Events>(name: Name, listener: (...params: Events[Name]) => void) {
    const listeners = this.listeners.get(name) ?? new Set<Listener>();
    this.listeners.set(name, listeners);
    listeners.add(listener as Listener);
    return () => listeners.delete(listener as Listener);
  }

  /** Every event, whatever its name. */
  onAny(listener: (method: string, params: unknown) => void) {
    this.listenToAll = listener;
  }

  receive({ id, method, params, result, error }: Message) {
    if (id === undefined) {
      this.listenToAll?.(method, params);
      for (const listener of this.listeners.get(method) ?? []) listener(params);
      return;
    }
    const answer = this.answers.get(id);
    this.answers.delete(id);
    if (error) answer?.reject(new Error(error.message));
    else answer?.resolve(result);
  }

  end() {
    this.hasEnded = true;
    for (const { method, reject } of this.answers.values()) reject(new TargetGone(method));
    this.answers.clear();
    this.tellEnd();
  }
}
