import { setImmediate } from "node:timers/promises";
import type { WebSocket } from "ws";
import {
  closeUnauthorized,
  type HelloMessage,
  type ServerMessage,
  type StreamRequest,
  syncPath,
  uploadedRowsStream,
} from "#shared/sync/protocol.ts";
import type { TokenClaims, Tokens } from "../auth/tokens.ts";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import type { Faults } from "../dev/faults.ts";
import { FaultyLine } from "../dev/faulty-line.ts";
import { parseClientMessage } from "./client-messages.ts";
import type { Bucket, SyncStreams } from "./streams.ts";
import type { SyncedRows } from "./synced-rows.ts";

export const connectionPath = `/${syncPath}`;

/** A message carries so many rows at most, as the client applies it in one go; fewer long ones. */
const messageRows = 1_000;

/** A row with longer texts takes up the room of several. */
const usualRowLength = 1_000;

/** The close code for a client that does not speak the protocol. */
const closeProtocolError = 1002;

interface FollowedStream {
  key: number;
  priority: number;
  bucket: Bucket;
  /** The bucket's last change that the client has. */
  sentTo: number;
  /** Rows that left the bucket up to this change were never with the client. */
  knownSince: number;
  needsReset: boolean;
  isSynced: boolean;
}

export interface ConnectionParts {
  build?: number;
  clock: Clock;
  database: Database;
  rows: SyncedRows;
  streams: SyncStreams;
  tokens: Tokens;
  faults: Faults;
}

/** Tells one sync engine what changes in the streams that it follows. */
export class SyncConnection {
  private claims: TokenClaims | null = null;
  private databaseId = "";
  private readonly followed = new Map<number, FollowedStream>();
  /** Uploads up to this `clientId` have left the engine's queue. */
  private completed = 0;
  private confirmed = 0;
  private isSending = false;
  private hasNews = false;
  private readonly line: FaultyLine;
  /** Messages take effect one after the other, although checking a token takes a moment. */
  private lastMessage: Promise<void> = Promise.resolve();

  constructor(
    private readonly socket: WebSocket,
    private readonly parts: ConnectionParts,
  ) {
    this.line = new FaultyLine(socket, connectionPath, parts.faults);
    socket.on("error", () => socket.terminate());
    socket.on("message", (data) => {
      this.lastMessage = this.lastMessage
        .then(() => this.receive(String(data)))
        .catch((error) => this.fail(error));
    });
  }

  /** Sends what is new, soon and together with what else happens until then. */
  noteChanges() {
    this.hasNews = true;
    if (this.isSending || !this.claims) return;
    this.isSending = true;
    this.sendChanges().catch((error) => this.fail(error));
  }

  /** Says that the line is alive, and looks for what time alone has changed. */
  beat() {
    if (!this.claims) return;
    this.send({ type: "alive" });
    this.noteChanges();
  }

  private async receive(text: string) {
    const message = parseClientMessage(text);
    if (!message || (message.type === "hello") === (this.claims !== null)) {
      return this.socket.close(closeProtocolError);
    }
    switch (message.type) {
      case "hello":
        return this.start(message);
      case "token":
        return this.authorize(message.token);
      case "subscribe":
        this.follow(message.stream);
        break;
      case "unsubscribe":
        this.followed.delete(message.key);
        break;
      case "completed":
        this.completed = Math.max(this.completed, message.clientId);
    }
    this.noteChanges();
  }

  private async start({ token, databaseId, completed, streams }: HelloMessage) {
    await this.authorize(token);
    if (!this.isOpen()) return;
    if (this.parts.build) this.send({ type: "alive", build: this.parts.build });
    this.databaseId = databaseId;
    this.completed = completed;
    // Each new bucket would else wait for the disk by itself.
    this.parts.database.transaction(() => {
      for (const stream of streams) this.follow(stream);
    });
    this.noteChanges();
  }

  private async authorize(token: string) {
    const claims = await this.parts.tokens.verify(token);
    const isOther = this.claims && this.claims.identity !== claims?.identity;
    if (!claims || isOther) return this.socket.close(closeUnauthorized);
    this.claims = claims;
  }

  private follow({ key, name, params, priority, position }: StreamRequest) {
    const { streams } = this.parts;
    const { identity } = this.claims as TokenClaims;
    const allParams = name === uploadedRowsStream ? { database_id: this.databaseId } : params;
    const bucket = streams.open(identity, name, allParams);
    if (typeof bucket === "string") {
      this.send({ type: "refused", key, message: bucket });
      return;
    }
    const number = this.numberOf(position, bucket);
    this.followed.set(key, {
      key,
      priority,
      bucket,
      sentTo: number ?? 0,
      knownSince: number ?? bucket.lastNumber,
      needsReset: position !== null && number === null,
      isSynced: false,
    });
  }

  private positionOf({ bucket, sentTo }: FollowedStream): string {
    return `${this.parts.database.identity}.${bucket.id}.${sentTo}`;
  }

  /** Null for a position that means nothing in this bucket. */
  private numberOf(position: string | null, bucket: Bucket): number | null {
    const [database, id, number] = position?.split(".") ?? [];
    const isKnown = database === this.parts.database.identity && Number(id) === bucket.id;
    return isKnown && this.parts.streams.hasGiven(bucket, Number(number)) ? Number(number) : null;
  }

  /** Looks for news after each message, so that what is urgent overtakes a long first load. */
  private async sendChanges() {
    let followed: FollowedStream[] = [];
    let completed = 0;
    try {
      while (this.isOpen()) {
        if (this.hasNews) {
          // Changes that one request makes one after the other are told together.
          if (!(await this.nextTurn())) return;
          this.hasNews = false;
          completed = this.completed;
          followed = [...this.followed.values()].sort((a, b) => a.priority - b.priority);
          if (!(await this.evaluate(followed))) return;
        }
        const text = this.nextChanges(followed, completed);
        if (text) {
          await this.line.send(text);
          // A quick line takes all messages at once, and nobody else would get his turn.
          await setImmediate();
        } else if (!this.hasNews) return;
      }
    } finally {
      this.isSending = false;
    }
  }

  /**
   * Brings the buckets up to date, so that they all have seen the same changes in the end; answers
   * whether the connection still stands.
   */
  private async evaluate(followed: FollowedStream[]): Promise<boolean> {
    const { database, streams } = this.parts;
    for (let hasWaited = true; hasWaited; ) {
      hasWaited = false;
      const steps = followed.map(({ bucket }) => streams.evaluate(bucket));
      const isDone = () => {
        while (steps[0]?.next().done) steps.shift();
        return steps.length === 0;
      };
      while (!database.derivedTransaction(isDone)) {
        hasWaited = true;
        if (!(await this.nextTurn())) return false;
      }
    }
    return true;
  }

  /** The next message of changes as text; null when the client has everything. */
  private nextChanges(followed: FollowedStream[], completed: number): string | null {
    const changes: string[] = [];
    let room = messageRows;
    for (const stream of followed) {
      const hasAll = stream.isSynced && stream.sentTo === stream.bucket.lastNumber;
      if (hasAll || room <= 0) continue;
      const { text, taken } = this.changesOf(stream, room);
      changes.push(text);
      room -= taken;
    }
    const isConfirmed =
      completed > this.confirmed &&
      followed.every(({ isSynced, sentTo, bucket }) => isSynced && sentTo === bucket.lastNumber);
    if (changes.length === 0 && !isConfirmed) return null;
    if (isConfirmed) this.confirmed = completed;
    const confirmation = isConfirmed ? `,"completed":${completed}` : "";
    return `{"type":"changes","streams":[${changes.join()}]${confirmation}}`;
  }

  /** The rows themselves are never made into objects here: SQLite writes them as JSON. */
  private changesOf(followed: FollowedStream, room: number): { text: string; taken: number } {
    const { streams } = this.parts;
    const { bucket, key, sentTo, knownSince, needsReset } = followed;
    const found = streams.entriesAfter(bucket, sentTo, knownSince, Math.ceil(room));
    let taken = 0;
    const entries = found.filter(({ length }) => {
      if (taken >= room) return false;
      taken += Math.max(1, length / usualRowLength);
      return true;
    });
    const isWhole = taken < room;
    followed.sentTo = isWhole ? bucket.lastNumber : (entries.at(-1)?.number ?? sentTo);
    followed.isSynced ||= isWhole;
    followed.needsReset = false;

    const puts: string[] = [];
    const removes: { table: string; ids: string[] }[] = [];
    for (const table of bucket.stream.tables) {
      const ofTable = entries.filter((entry) => entry.table === table.name);
      if (ofTable.length === 0) continue;
      const selected = ofTable.filter(({ isSelected }) => isSelected).map(({ id }) => id);
      const left = ofTable.filter(({ isSelected }) => !isSelected).map(({ id }) => id);
      if (selected.length > 0) {
        const rows = streams.readRows(bucket, table, selected);
        const columns = JSON.stringify(table.columns);
        puts.push(`{"table":"${table.name}","columns":${columns},"rows":${rows}}`);
      }
      if (left.length > 0) removes.push({ table: table.name, ids: left });
    }
    const position = JSON.stringify(this.positionOf(followed));
    const text =
      `{"key":${key},${needsReset ? '"reset":true,' : ""}"puts":[${puts.join()}],` +
      `"removes":${JSON.stringify(removes)},"position":${position},"synced":${followed.isSynced}}`;
    return { text, taken };
  }

  /** Lets others do their work; answers whether the connection still stands. */
  private async nextTurn(): Promise<boolean> {
    await setImmediate();
    return this.isOpen();
  }

  /** A connection whose token has run out gets nothing more. */
  private isOpen(): boolean {
    if (!this.claims || this.socket.readyState !== this.socket.OPEN) return false;
    if (this.claims.expiresAt > this.parts.clock.now()) return true;
    this.socket.close(closeUnauthorized);
    return false;
  }

  private send(message: ServerMessage) {
    this.line.send(JSON.stringify(message));
  }

  private fail(error: Error) {
    const time = new Date(this.parts.clock.now()).toISOString();
    console.error(`${time} A sync connection failed: ${error.stack}`);
    this.socket.terminate();
  }
}
