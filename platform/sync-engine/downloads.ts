import type { Stop } from "#shared/sync/engine.ts";
import type {
  ChangesMessage,
  ClientMessage,
  ServerMessage,
  StreamRequest,
} from "#shared/sync/protocol.ts";
import type { LocalFile } from "./local-file.ts";
import type { ServiceRows } from "./service-rows.ts";
import type { StreamName } from "./session.ts";
import { requestOf, type Stream, type StreamHold, type Streams } from "./streams.ts";
import type { Surroundings } from "./surroundings.ts";

/** Asks the service for the streams, and writes down what it says about them. */
export class Downloads {
  /** While a first load runs, its messages share a transaction for so long. */
  private static readonly shareMs = 100;

  /** The streams that the service has been asked for in this connection. */
  private readonly requested = new Set<number>();
  /** The streams of which it has sent everything that was there when it was asked. */
  private readonly complete = new Set<number>();
  private readonly refusals = new Map<number, string>();
  private stopSharing: Stop | null = null;

  constructor(
    private readonly surroundings: Surroundings,
    private readonly file: LocalFile,
    private readonly streams: Streams,
    private readonly rows: ServiceRows,
    private readonly say: (message: ClientMessage) => void,
    private readonly changed: () => void,
  ) {}

  get isRunning(): boolean {
    return [...this.requested].some((key) => !this.complete.has(key));
  }

  isActive({ key }: Stream): boolean {
    return this.complete.has(key);
  }

  /** Why the service does not send a stream. */
  refusalOf({ key }: Stream): string | undefined {
    return this.refusals.get(key);
  }

  /** What a new connection asks for. */
  begin(): StreamRequest[] {
    const expired = new Set(this.streams.expired());
    const streams = [...this.streams].filter((stream) => !expired.has(stream));
    this.requested.clear();
    this.complete.clear();
    this.refusals.clear();
    for (const { key } of streams) this.requested.add(key);
    return streams.map(requestOf);
  }

  stop() {
    this.stopSharing?.();
  }

  /** Within a writing turn. Answers the stream's number. */
  hold(name: StreamName, hold: StreamHold): number {
    const before = this.streams.find(name)?.priority ?? Number.POSITIVE_INFINITY;
    const stream = this.streams.hold(name, hold);
    const isMoreUrgent = stream.priority < before && !stream.hasSynced;
    if (!this.requested.has(stream.key) || isMoreUrgent) {
      this.requested.add(stream.key);
      this.say({ type: "subscribe", stream: requestOf(stream) });
    }
    return stream.key;
  }

  receive(message: ServerMessage, isCurrent: () => boolean) {
    if (message.type === "refused") {
      this.refusals.set(message.key, message.message);
      this.requested.delete(message.key);
      this.changed();
    }
    this.file.whenFree(() => {
      if (!isCurrent()) return;
      if (message.type === "changes") this.file.apply(() => this.apply(message));
      // A subscription ends while the service answers, never while its rows could not be loaded again.
      if (this.streams.expired().length > 0) this.file.apply(() => this.dropExpired());
    });
  }

  private apply({ streams, completed }: ChangesMessage) {
    for (const changes of streams) {
      const stream = this.streams.get(changes.key);
      if (!stream) continue;
      this.streams.advance(stream, changes);
      this.rows.apply(changes, stream.round);
      if (!changes.synced) continue;
      this.complete.add(stream.key);
      if (!stream.isRenewing) continue;
      this.rows.leaveBehind([stream.key], stream.round);
      this.streams.endRenewal(stream);
    }
    if (completed !== undefined) this.rows.confirm(completed);

    if (streams.every(({ synced }) => synced)) {
      this.file.endApplying();
      return;
    }
    this.stopSharing ??= this.surroundings.after(Downloads.shareMs, () => {
      this.stopSharing = null;
      this.file.endApplying();
    });
  }

  private dropExpired() {
    const expired = this.streams.expired();
    this.rows.leaveBehind(expired.map(({ key }) => key));
    for (const stream of expired) {
      this.streams.remove(stream);
      this.requested.delete(stream.key);
      this.say({ type: "unsubscribe", key: stream.key });
    }
    this.file.endApplying();
  }
}
