import { once } from "node:events";
import WebSocket from "ws";
import type { SqlRow, StreamParams } from "#shared/sync/engine.ts";
import {
  type ChangesMessage,
  type ClientMessage,
  type HelloMessage,
  type ServerMessage,
  syncPath,
} from "#shared/sync/protocol.ts";
import {
  idempotencyHeader,
  type SyncUploadOp,
  type SyncUploadResponse,
} from "#shared/sync/upload.ts";
import { ask, signInByCode } from "../test-requests.ts";

/** A signed-in user without a local database. */
export interface TestUser {
  email: string;
  sessionToken: string;
  /** The API token. */
  token: string;
  userId: string;
  spaceId: string;
  upload(ops: SyncUploadOp[], key?: string): Promise<SyncUploadResponse>;
  /** With `from` it goes on where another follower stands. */
  follow(
    streams: Record<string, StreamParams>,
    options?: Partial<HelloMessage> & { from?: TestFollower },
  ): Promise<TestFollower>;
}

/** Signs in as `<name>@test.example`, and gives that address a space when it has none. */
export async function signIn(url: string, name: string): Promise<TestUser> {
  const email = `${name}@test.example`;
  const { user, session } = await signInByCode(url, email);
  const space = user.spaces[0] ?? (await ask(url, "POST /dev/spaces", { email, name })).body;
  const { token } = (await ask(url, "GET /auth/token", null, session.token)).body;
  return {
    email,
    sessionToken: session.token,
    token,
    userId: user.id,
    spaceId: space.id,
    async upload(ops, key) {
      const answer = await fetch(`${url}/sync`, {
        method: "POST",
        headers: {
          Authorization: `Bearer ${token}`,
          "Content-Type": "application/json",
          ...(key && { [idempotencyHeader]: key }),
        },
        body: JSON.stringify({ ops }),
      });
      if (!answer.ok) throw new Error(`${answer.status} ${await answer.text()}`);
      return answer.json() as Promise<SyncUploadResponse>;
    },
    async follow(streams, { from, ...hello } = {}) {
      const socket = new WebSocket(`${url.replace("http", "ws")}/${syncPath}`);
      const follower = new TestFollower(socket, Object.keys(streams), from);
      await once(socket, "open");
      follower.say({
        type: "hello",
        token,
        databaseId: "test-database",
        completed: 0,
        streams: Object.entries(streams).map(([name, params], key) => {
          return { key, name, params, priority: 1, position: follower.positions[name] ?? null };
        }),
        ...hello,
      });
      return follower;
    },
  };
}

/** Holds what the service says a client shall hold, stream by stream. */
export class TestFollower {
  readonly messages: ServerMessage[] = [];
  /** Where the client stands in each stream. */
  readonly positions: Record<string, string>;
  readonly closed: Promise<number>;
  private readonly rows: Map<string, Map<string, SqlRow>>;
  private waiting: (() => void)[] = [];

  constructor(
    private readonly socket: WebSocket,
    private readonly names: string[],
    from?: TestFollower,
  ) {
    this.positions = { ...from?.positions };
    this.rows = new Map(
      Array.from(from?.rows ?? [], ([name, rows]) => [name, new Map(rows)] as const),
    );
    this.closed = new Promise((resolve) => socket.once("close", resolve));
    socket.on("message", (data) => {
      const message = JSON.parse(String(data)) as ServerMessage;
      this.messages.push(message);
      if (message.type === "changes") this.apply(message);
      for (const check of this.waiting) check();
    });
  }

  say(message: ClientMessage) {
    this.socket.send(JSON.stringify(message));
  }

  leave() {
    this.socket.close();
  }

  /** The rows of a stream, in the order in which they came. */
  rowsOf(stream: string): SqlRow[] {
    return [...(this.rows.get(stream)?.values() ?? [])];
  }

  /** All rows that have been sent, however often. */
  get sentRows(): number {
    return this.changes
      .flatMap(({ streams }) => streams.flatMap(({ puts }) => puts))
      .reduce((sum, { rows }) => sum + rows.length, 0);
  }

  get changes(): ChangesMessage[] {
    return this.messages.filter((message) => message.type === "changes");
  }

  /** Resolves once the condition holds after a message. */
  until(condition: () => boolean): Promise<void> {
    return new Promise((resolve) => {
      const check = () => {
        if (!condition()) return;
        this.waiting = this.waiting.filter((other) => other !== check);
        resolve();
      };
      this.waiting.push(check);
      check();
    });
  }

  /** Resolves when all is there that was written before. */
  async caughtUp() {
    const clientId = this.lastClientId++;
    this.say({ type: "completed", clientId });
    await this.until(() => this.changes.some(({ completed }) => completed === clientId));
  }

  private lastClientId = 1_000;

  private apply({ streams }: ChangesMessage) {
    for (const { key, puts, removes, position, reset } of streams) {
      const name = this.names[key] as string;
      const rows = this.rows.get(name) ?? new Map<string, SqlRow>();
      this.rows.set(name, rows);
      if (reset) rows.clear();
      for (const batch of puts) {
        for (const values of batch.rows) {
          const row = Object.fromEntries(batch.columns.map((column, at) => [column, values[at]]));
          rows.set(`${batch.table}/${row.id}`, row as SqlRow);
        }
      }
      for (const { table, ids } of removes) for (const id of ids) rows.delete(`${table}/${id}`);
      this.positions[name] = position;
    }
  }
}
