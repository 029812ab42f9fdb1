import type { Stop, SyncCredentials } from "#shared/sync/engine.ts";
import {
  type ClientMessage,
  type HelloMessage,
  type ServerMessage,
  syncPath,
} from "#shared/sync/protocol.ts";
import { Retries } from "./retries.ts";
import type { Surroundings, SyncSocket } from "./surroundings.ts";

/** What the connection asks of the core and tells it. */
export interface ConnectionOwner {
  fetchCredentials(): Promise<SyncCredentials>;
  /** Hands over what the service needs to know first; what changes afterwards comes through `send`. */
  greet(send: (greeting: Omit<HelloMessage, "type" | "token">) => void): void;
  /** A message counts only as long as its connection does: the next one begins where the file is. */
  received(message: ServerMessage, isCurrent: () => boolean): void;
  /** The service has answered. */
  connected(): void;
  changed(): void;
}

/** The line to the service, which is built up again whenever it breaks. */
export class Connection {
  /** The service speaks every 10 s. */
  static readonly silenceMs = 25_000;
  /** How long before its end a token is replaced. */
  static readonly renewMs = 120_000;
  static readonly renewPauseMs = 30_000;

  isConnected = false;
  /** True from `connect` to its first outcome; later attempts do not show. */
  isConnecting = false;
  lastError: Error | null = null;
  /** What the service has said on this line. */
  serviceBuild: number | undefined;

  private isWanted = false;
  private isGreeted = false;
  private cannotKeepRows = false;
  private socket: SyncSocket | null = null;
  private credentials: SyncCredentials | null = null;
  private renewAt = Number.POSITIVE_INFINITY;
  private lastHeard = 0;
  private unread: string[] = [];
  private isReading = false;
  /** Rises with each attempt, so that what belongs to an older one is dropped. */
  private attempt = 0;
  private stopWatching: Stop | null = null;
  private stopRenewing: Stop | null = null;
  private readonly retries: Retries;

  constructor(
    private readonly surroundings: Surroundings,
    private readonly owner: ConnectionOwner,
  ) {
    this.retries = new Retries(surroundings, () => this.open());
  }

  /** Starts the connection, or the next attempt at once when one failed. */
  connect() {
    this.isWanted = true;
    if (this.isConnected) return;
    this.isConnecting = true;
    this.owner.changed();
    const isTrying = this.stopWatching !== null;
    if (!isTrying) this.restart();
  }

  disconnect() {
    this.isWanted = false;
    this.credentials = null;
    this.retries.reset();
    this.end();
    this.isConnecting = false;
    this.lastError = null;
    this.owner.changed();
  }

  /** The network is back: an attempt that began before may never get an answer. */
  restart() {
    if (!this.isWanted || this.isConnected) return;
    this.end();
    this.retries.reset();
    this.open();
  }

  send(message: ClientMessage) {
    if (this.isGreeted) this.socket?.send(JSON.stringify(message));
  }

  private async open() {
    const attempt = ++this.attempt;
    const isOld = () => attempt !== this.attempt;
    this.lastHeard = this.surroundings.now();
    this.watchSilence();
    try {
      const isFresh = this.credentials && this.renewAt > this.surroundings.now();
      const credentials = isFresh ? this.credentials : await this.owner.fetchCredentials();
      if (isOld() || !credentials) return;
      if (!isFresh) this.keep(credentials);
      const { endpoint, token } = credentials;
      const url = new URL(syncPath, endpoint.endsWith("/") ? endpoint : `${endpoint}/`);
      url.protocol = url.protocol.replace("http", "ws");
      this.socket = this.surroundings.openSocket(url.href, {
        opened: () =>
          this.owner.greet((greeting) => {
            if (isOld()) return;
            this.isGreeted = true;
            this.send({ type: "hello", token, ...greeting });
          }),
        received: (text) => !isOld() && this.receive(text),
        closed: () => {
          if (isOld()) return;
          // They may be at fault, whatever the reason given. And whoever answers next need not be the service.
          this.credentials = null;
          this.fail(new Error("The network connection to the service has ended"));
        },
      });
    } catch (error) {
      if (!isOld()) this.fail(error as Error);
    }
  }

  private receive(text: string) {
    this.lastHeard = this.surroundings.now();
    if (!this.isConnected) {
      this.isConnected = true;
      this.isConnecting = false;
      this.lastError = null;
      // Otherwise all that cannot be kept would come anew every second.
      if (!this.cannotKeepRows) this.retries.reset();
      this.renewToken();
      this.owner.changed();
      this.owner.connected();
    }
    this.unread.push(text);
    if (!this.isReading) this.readSoon();
  }

  /** One message at a time, so that a local read never waits for all of a long load. */
  private readSoon() {
    this.isReading = true;
    this.surroundings.soon(() => {
      const { attempt } = this;
      const text = this.unread.shift();
      this.isReading = false;
      if (text === undefined) return;
      this.readSoon();
      const message: ServerMessage = JSON.parse(text);
      if (message.type === "alive" && message.build) {
        this.serviceBuild = message.build;
        this.owner.changed();
      }
      this.owner.received(message, () => attempt === this.attempt);
    });
  }

  /** Also a clock that was set back far counts as silence: nothing has come since. */
  private get silence(): number {
    return Math.abs(this.surroundings.now() - this.lastHeard);
  }

  private watchSilence() {
    const left = Connection.silenceMs - this.silence;
    this.stopWatching = this.surroundings.after(left, () => {
      if (this.silence >= Connection.silenceMs)
        this.fail(new Error("The network connection to the service is silent"));
      else this.watchSilence();
    });
  }

  private keep(credentials: SyncCredentials) {
    this.credentials = credentials;
    this.renewAt = this.surroundings.now() + lifeOfToken(credentials.token) - Connection.renewMs;
  }

  /** The service ends a connection whose token has run out, so it gets the next one before. */
  private renewToken() {
    if (this.renewAt === Number.POSITIVE_INFINITY) return;
    const delay = Math.max(this.renewAt - this.surroundings.now(), Connection.renewPauseMs);
    this.stopRenewing = this.surroundings.after(delay, async () => {
      const attempt = this.attempt;
      const credentials = await this.owner.fetchCredentials().catch(() => null);
      if (attempt !== this.attempt) return;
      if (credentials) {
        this.keep(credentials);
        this.send({ type: "token", token: credentials.token });
      }
      this.renewToken();
    });
  }

  /** What the service says cannot be kept, perhaps because the disk is full: it comes again later. */
  refuseRows(error: Error) {
    if (!this.isWanted) return;
    this.cannotKeepRows = true;
    this.fail(error);
  }

  noteKeptRows() {
    this.cannotKeepRows = false;
  }

  private fail(error: Error) {
    this.end();
    this.isConnecting = false;
    this.lastError = error;
    this.retries.failed();
    this.owner.changed();
  }

  private end() {
    this.attempt++;
    this.isConnected = false;
    this.isGreeted = false;
    this.serviceBuild = undefined;
    this.socket?.close();
    this.socket = null;
    this.unread = [];
    this.stopWatching?.();
    this.stopWatching = null;
    this.stopRenewing?.();
    this.stopRenewing = null;
  }
}

/** How long a token is good for from its issue on, if it says so: the clocks of two machines differ. */
function lifeOfToken(token: string): number {
  try {
    const payload = token.split(".")[1] as string;
    const { iat, exp } = JSON.parse(atob(payload.replaceAll("-", "+").replaceAll("_", "/")));
    return exp > iat ? (exp - iat) * 1000 : Number.POSITIVE_INFINITY;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}
