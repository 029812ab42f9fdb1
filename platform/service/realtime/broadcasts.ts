import type { BroadcastEvent } from "#shared/types/realtime.ts";
import type { TokenClaims } from "../auth/tokens.ts";
import type { Clock } from "../contract.ts";
import type { Faults } from "../dev/faults.ts";
import { FaultyLine } from "../dev/faulty-line.ts";
import type { Callers } from "../sync/callers.ts";

/** A page that has left so many bytes unread gets no more; sync brings it the same. */
const maxUnreadBytes = 16_000_000;

/** A page that listens to the stream of a space. */
export interface BroadcastListener extends TokenClaims {
  spaceId: string;
  send(event: BroadcastEvent, payload: unknown): void;
}

interface OpenStream extends BroadcastListener {
  path: string;
  end(): void;
}

/** The event streams on which pages learn at once what happens in a space. Nothing is sent twice. */
export class Broadcasts {
  private readonly streams = new Set<OpenStream>();
  private readonly openListeners = new Set<() => void>();

  constructor(
    private readonly callers: Callers,
    private readonly faults: Faults,
    private readonly clock: Clock,
  ) {
    callers.onLeave(() => this.listeners());
    faults.onSet(({ breaks }) => {
      for (const stream of this.streams) if (breaks(stream.path)) stream.end();
    });
  }

  get hasListeners(): boolean {
    return this.streams.size > 0;
  }

  isHeardIn(spaceId: string): boolean {
    return this.listeners().some((listener) => listener.spaceId === spaceId);
  }

  /** Calls back when a page has begun to listen. */
  onOpen(listener: () => void): void {
    this.openListeners.add(listener);
  }

  /** Whoever may still listen; who has left the space, or whose token has run out, is sent away. */
  listeners(): BroadcastListener[] {
    for (const { identity, expiresAt, spaceId, end } of this.streams) {
      const isMember = this.callers.get(identity).spaces.has(spaceId);
      if (!isMember || expiresAt <= this.clock.now()) end();
    }
    return [...this.streams];
  }

  /** Tells all members of a space. */
  push(spaceId: string, event: BroadcastEvent, payload: unknown): void {
    for (const listener of this.listeners()) {
      if (listener.spaceId === spaceId) listener.send(event, payload);
    }
  }

  /** The body of the answer to a page that asks at `path`, and how to end it. */
  open(claims: TokenClaims, spaceId: string, path: string) {
    let output: ReadableStreamDefaultController<Uint8Array>;
    const body = new ReadableStream<Uint8Array>(
      {
        start(controller) {
          output = controller;
        },
        cancel: () => void this.streams.delete(stream),
      },
      new ByteLengthQueuingStrategy({ highWaterMark: maxUnreadBytes }),
    );
    const end = () => {
      if (this.streams.delete(stream)) output.close();
    };
    const write = (text: string, onSent = () => {}) => {
      if ((output.desiredSize ?? 0) < 0) end();
      if (this.streams.has(stream)) output.enqueue(Buffer.from(text));
      onSent();
    };
    const line = new FaultyLine({ send: write, terminate: end }, path, this.faults);
    const send: BroadcastListener["send"] = (event, payload) => line.send(frameOf(event, payload));
    const stream = { ...claims, spaceId, path, send, end };
    this.streams.add(stream);
    // It is a part of the answer to the request, which has met the faults already.
    write(frameOf("connected", {}));
    for (const listener of this.openListeners) listener();
    return { body, end };
  }
}

function frameOf(event: BroadcastEvent, payload: unknown): string {
  return `event: ${event}\ndata: ${JSON.stringify(JSON.stringify(payload))}\n\n`;
}
