/*
 * Tests the sync client from its database interface down to the socket, with a scripted service
 * and a clock that the tests move themselves. `ScriptedNetwork` catches the socket that the engine
 * opens: what the engine sends lands in `said`, while `accept`, `send`, `say` and `cut` play the
 * other side and then wait until the engine has settled. With the shared connector no upload ends
 * by itself. `upload` takes a transaction out of the queue instead, and its client id goes back to
 * the engine as `completed`. Network, twin and database are new for each test.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import type { SqlRow, SyncConnector, SyncDatabase } from "#shared/sync/engine.ts";
import type {
  ChangesMessage,
  ClientMessage,
  HelloMessage,
  StreamChanges,
} from "#shared/sync/protocol.ts";
import { SYNC_SCHEMA } from "#shared/sync/schema.ts";
import { createSyncEngineTwin, type SyncEngineTwin } from "./node/twin.ts";
import type { SocketEvents, SyncSocket } from "./surroundings.ts";
import { settle, TestSurroundings } from "./testing.ts";

/** A network with a service that says what the test tells it to. */
class ScriptedNetwork extends TestSurroundings {
  /** When each attempt to connect was made. */
  readonly attempts: number[] = [];
  /**
   * Emptied when a socket opens, so `hello` and `keyOf` speak of the newest connection.
   */
  said: ClientMessage[] = [];
  private events: SocketEvents | null = null;

  override openSocket(_url: string, events: SocketEvents): SyncSocket {
    this.attempts.push(this.time);
    this.events = events;
    this.said = [];
    return {
      send: (text) => this.said.push(JSON.parse(text)),
      close: () => {
        // An old socket may be closed after the next has opened, and must not take the new one's
        // events away.
        if (this.events === events) this.events = null;
      },
    };
  }

  async accept() {
    this.events?.opened();
    await settle();
  }

  get hello(): HelloMessage {
    return this.said.find((message) => message.type === "hello") as HelloMessage;
  }

  /**
   * Changes name their stream by the key that the engine chose for it, in its hello or in a later
   * subscription.
   */
  keyOf(stream: string): number {
    const asked = this.said.flatMap((message) => {
      if (message.type === "hello") return message.streams;
      return message.type === "subscribe" ? [message.stream] : [];
    });
    return asked.find(({ name }) => name === stream)?.key as number;
  }

  /** Rows of one stream; columns that they lack are not sent. */
  async send(
    stream: string,
    rows: SqlRow[],
    { table = stream, completed, ...more }: Partial<StreamChanges> & Extra = {},
  ) {
    // The first row gives the columns for all, so the rows of one call need the same columns in
    // the same order.
    const columns = Object.keys(rows[0] ?? {});
    const batch = { table, columns, rows: rows.map((row) => Object.values(row)) };
    // Each call moves the clock on by one, which gives every message a position of its own. `more`
    // comes last, so a test can set its own position, or a reset, or leave the stream unsynced.
    const changes: StreamChanges = {
      key: this.keyOf(stream),
      puts: rows.length > 0 ? [batch] : [],
      removes: [],
      position: `${this.time++}`,
      synced: true,
      ...more,
    };
    const message: ChangesMessage = { type: "changes", streams: [changes] };
    if (completed !== undefined) message.completed = completed;
    this.events?.received(JSON.stringify(message));
    await settle();
  }

  async say(type: "alive") {
    this.events?.received(JSON.stringify({ type }));
    await settle();
  }

  async cut() {
    this.events?.closed();
    await settle();
  }
}

interface Extra {
  table?: string;
  completed?: number;
}

let network: ScriptedNetwork;
let twin: SyncEngineTwin;
let database: SyncDatabase;
let online = true;

/** Sends nothing by itself: the test takes transactions out of the queue. */
const connector: SyncConnector = {
  // Looks at `online` on each call, so a test can take the service away and bring it back while
  // the engine runs.
  async fetchCredentials() {
    if (!online) throw new Error("Offline; retrying");
    return { endpoint: "http://service.test", token: "token" };
  },
  // Never settles, so the engine keeps waiting for this one upload and leaves the queue to the
  // test.
  uploadData: () => new Promise(() => {}),
};

async function open(folder?: string) {
  twin = createSyncEngineTwin({ surroundings: network, folder });
  database = new twin.SyncDatabase({
    schema: SYNC_SCHEMA,
    database: { dbFilename: "test.db" },
    flags: { enableMultiTabs: false },
  });
  await database.init();
}

beforeEach(async () => {
  online = true;
  network = new ScriptedNetwork();
  await open();
});
afterEach(() => database.close());

async function connect() {
  await database.connect(connector);
  // The socket opens only after the credentials have come; before that there is nothing to accept.
  await settle();
  await network.accept();
}

async function reconnect() {
  await network.cut();
  // More than the one second that the engine waits after a first failure.
  network.advance(2000);
  await settle();
  await network.accept();
}

const bookmarks = () => database.getAll("SELECT id, title, url FROM bookmarks ORDER BY id");

async function upload() {
  // The oldest transaction leaves the queue as if it were uploaded; the client id of its last
  // change is what the service answers with.
  const transaction = await database.getNextCrudTransaction();
  await transaction?.complete();
  return transaction?.crud.at(-1)?.clientId as number;
}

test("a row keeps its local value until the service has answered with it", async () => {
  await connect();
  await network.send("bookmarks", [{ id: "a", title: "old", url: "u" }]);
  const seen: unknown[] = [];
  database.watch("SELECT title, url FROM bookmarks", [], {
    onResult: ({ rows }) => seen.push(...rows.map(({ title, url }) => `${title} ${url}`)),
  });
  await settle();

  await database.execute("UPDATE bookmarks SET title = 'first'");
  // Out of the queue but not answered yet, so the local title has to hold against the "old" that
  // comes below.
  const first = await upload();
  await settle();
  await database.execute("UPDATE bookmarks SET title = 'second'");
  // Another browser has changed the address meanwhile, and the first title is on its way back.
  await network.send("bookmarks", [{ id: "a", title: "old", url: "new" }]);
  // Answers the first edit while the second still waits, so nothing of this row may show yet.
  await network.send("bookmarks", [{ id: "a", title: "first", url: "new" }], { completed: first });
  const second = await upload();
  // Once the queue is empty, the engine tells the service which change it wants to see answered.
  expect(network.said.at(-1)).toEqual({ type: "completed", clientId: second });
  // In capitals, to tell the service's value from the local one.
  await network.send("bookmarks", [{ id: "a", title: "SECOND", url: "new" }], {
    completed: second,
  });
  // The row is held back as a whole: the new address came twice before, but shows only together
  // with the last title.
  expect(seen).toEqual(["old u", "first u", "second u", "SECOND new"]);
});

test("a deletion that the service did not carry out brings the row back whole", async () => {
  await connect();
  await network.send("bookmarks", [{ id: "a", title: "old", url: "u" }]);
  await database.execute("DELETE FROM bookmarks");
  // The answer names no row at all, so the engine has to restore it from what the service sent
  // earlier.
  await network.send("bookmarks", [], { completed: await upload() });
  expect(await bookmarks()).toEqual([{ id: "a", title: "old", url: "u" }]);
});

test("columns that a stream does not name stay as they are", async () => {
  await connect();
  // `unknown` is no column of the table, and must not keep the row from being written.
  await network.send("bookmarks", [{ id: "a", title: "old", url: "u", unknown: 1 }]);
  await network.send("bookmarks", [{ id: "a", title: "new" }]);
  expect(await bookmarks()).toEqual([{ id: "a", title: "new", url: "u" }]);

  await database.execute("UPDATE bookmarks SET title = 'mine', url = 'mine'");
  // Null is a value and is taken over. The address is not named, so it goes back to the service's
  // last one, "u", and not to the local "mine".
  await network.send("bookmarks", [{ id: "a", title: null }], { completed: await upload() });
  expect(await bookmarks()).toEqual([{ id: "a", title: null, url: "u" }]);
});

test("goes on from the last position, and after a reset drops what does not come again", async () => {
  await connect();
  await network.send("bookmarks", [{ id: "a" }, { id: "b" }], { position: "here" });
  await reconnect();
  const asked = network.hello.streams.find(({ name }) => name === "bookmarks");
  expect(asked).toMatchObject({ position: "here", params: {} });

  // A reset that is not complete yet: the old rows have to stay in view, even when the line breaks
  // in between.
  const part = { reset: true, synced: false } as const;
  await network.send("bookmarks", [{ id: "b" }], part);
  await reconnect();
  expect(await bookmarks()).toHaveLength(2);
  // Completes the reset across the new connection: `b` came since the reset and stays, `a` did not
  // and goes.
  await network.send("bookmarks", [{ id: "c" }]);
  expect((await bookmarks()).map(({ id }) => id)).toEqual(["b", "c"]);
});

test("after a message that it cannot write it begins again where the file is", async () => {
  await connect();
  await network.send("bookmarks", [{ id: "a" }], { position: "here" });
  // Both messages arrive before the engine can deal with the first. `c` must not be written
  // either, since its position would pass over the failed message for good.
  await Promise.all([
    network.send("bookmarks", [{ id: "b" }, { id: null }], { synced: false }),
    network.send("bookmarks", [{ id: "c" }]),
  ]);
  expect((await bookmarks()).map(({ id }) => id)).toEqual(["a"]);
  expect(database.currentStatus.dataFlowStatus.downloadError?.message).toMatch("NOT NULL");
  network.advance(1000);
  await settle();
  await network.accept();
  // The position of the last message that was written, so the service sends everything after it
  // again.
  expect(network.hello.streams.find(({ name }) => name === "bookmarks")?.position).toBe("here");

  // The same again: it does not come anew every second.
  await network.send("bookmarks", [{ id: null }]);
  // The second failure in a row makes the wait two seconds; one millisecond earlier there are
  // still just two attempts.
  network.advance(1999);
  await settle();
  expect(network.attempts).toHaveLength(2);
});

test("a subscription ends a while after its last hold, and only while the service answers", async () => {
  await connect();
  const stream = database.syncStream("thread_meta", { thread_id: "t" });
  // Two holds on one subscription, each with 60 seconds to live after its release.
  const holds = [await stream.subscribe({ ttl: 60, priority: 3 })];
  holds.push(await stream.subscribe({ ttl: 60, priority: 2 }));
  const synced = holds[0]?.waitForFirstSync();
  await network.send("thread_meta", [{ id: "t" }, { id: "in sidebar" }], { table: "threads" });
  // A second stream has this row as well, so it must outlast the end of the first.
  await network.send("thread_sidebar_heads_auto", [{ id: "in sidebar" }], { table: "threads" });
  await synced;
  const threads = async () =>
    (await database.getAll("SELECT id FROM threads ORDER BY id DESC")).map(({ id }) => id);

  holds[0]?.unsubscribe();
  network.advance(10_000);
  await network.say("alive");
  network.advance(10_000);
  // Only now is the last hold gone; releasing the first one ended nothing.
  holds[1]?.unsubscribe();
  await settle();
  await network.cut();
  // Longer than the 60 seconds, but with the line down the rows and the subscription stay.
  network.advance(100_000);
  expect(await threads()).toEqual(["t", "in sidebar"]);
  const explicit = () =>
    database.currentStatus.syncStreams.filter(
      ({ subscription }) => subscription.hasExplicitSubscription,
    );
  expect(explicit()).toHaveLength(1);

  await settle();
  await network.accept();
  // With the service heard again, the overdue subscription ends. `t` goes with it, and the other
  // row stays for its second stream.
  await network.say("alive");
  expect(await threads()).toEqual(["in sidebar"]);
  expect(explicit()).toEqual([]);
});

test("sends one transaction at a time, however many ask for it while a window holds the file", async () => {
  let uploads = 0;
  const uploadData = () => {
    uploads++;
    return new Promise<void>(() => {});
  };
  // Gives the engine something to upload.
  await database.execute("INSERT INTO bookmarks (id) VALUES ('a')");
  // Both connections are made while the file is held, so both could start an upload as soon as it
  // is free.
  await database.writeTransaction(async () => {
    await database.connect({ ...connector, uploadData });
    await database.connect({ ...connector, uploadData });
  });
  await settle();
  // The upload never ends, so a second call would mean two at the same time.
  expect(uploads).toBe(1);
});

/** How the line was said to stand, one after the other. */
function seenStates() {
  const seen: string[] = [];
  database.registerListener({
    statusChanged: ({ connected, connecting, dataFlowStatus: { downloadError } }) => {
      const state = connected ? "connected" : connecting ? "connecting" : "off";
      const entry = `${state}${downloadError ? `: ${downloadError.message}` : ""}`;
      // The status also changes for other reasons; only a new state of the line is noted.
      if (seen.at(-1) !== entry) seen.push(entry);
    },
  });
  return seen;
}

test("a line that moves with the core is lost only when the next core finds none", async () => {
  const folder = mkdtempSync(join(tmpdir(), "line-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  await database.close();
  await open(folder);
  const seen = seenStates();
  await connect();
  await network.say("alive");
  const move = async () => {
    // The core goes without closing its line, and the next one has to open its own.
    twin.crash("test.db");
    await settle();
  };
  await move();
  await network.accept();
  await network.say("alive");
  // The move itself is not reported: no "connecting" comes a second time.
  expect(seen).toEqual(["connecting", "connected"]);

  // The next core gets no credentials now, so the line counts as lost.
  online = false;
  await move();
  expect(seen.slice(2)).toEqual(["off: Offline; retrying"]);
});

test("connecting shows until the first outcome, and a failure until a connection works", async () => {
  const seen = seenStates();
  online = false;
  await database.connect(connector);
  await settle();
  online = true;
  // The wait after a first failure.
  network.advance(1000);
  await settle();
  await network.accept();
  await network.say("alive");
  // The new attempt does not show as "connecting"; the failure stands until the service is heard.
  expect(seen).toEqual(["connecting", "off: Offline; retrying", "connected"]);

  // A line on which nothing comes is broken.
  network.advance(24_000);
  expect(seen).toHaveLength(3);
  network.advance(1000);
  expect(seen.at(-1)).toMatch(/^off: /);
});

test("tries again later and later, and at once when somebody connects", async () => {
  await connect();
  const start = network.time;
  // The waits double up to 30 seconds, since none of these later connections is accepted.
  for (const wait of [1, 2, 4, 8, 16, 30, 30]) {
    await network.cut();
    network.advance(wait * 1000);
    await settle();
  }
  // Sums of the waits: 1, 1 + 2 = 3, 3 + 4 = 7, and so on up to 61 + 30 = 91.
  expect(network.attempts.slice(1).map((time) => (time - start) / 1000)).toEqual([
    1, 3, 7, 15, 31, 61, 91,
  ]);
  await network.cut();
  await database.connect(connector);
  await settle();
  // The first attempt, seven after waits, and one at once, without the clock moving.
  expect(network.attempts).toHaveLength(9);
});
