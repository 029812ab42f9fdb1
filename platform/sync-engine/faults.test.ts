/*
 * Drives two simulated browsers, with two windows each, against one test service through a seeded
 * mix of writes, crashes, outages and jumps in time, then checks that both hold what the service
 * holds. Browsers and main loop draw from one shared Random. After the loop the order matters: the
 * service is started, faults are reset, open writes are awaited and the queues drain. Then five
 * hours pass offline before the tables are compared with what a follower reads from the service.
 */
import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { TestService } from "#platform/service/contract.ts";
import { signIn, type TestUser } from "#platform/service/sync/testing.ts";
import { startTestService } from "#platform/service/testing.ts";
import type {
  SqlRow,
  SqlValue,
  SyncDatabase,
  SyncStreamSubscription,
} from "#shared/sync/engine.ts";
import { SYNC_SCHEMA } from "#shared/sync/schema.ts";
import { createSyncEngineTwin } from "./node/twin.ts";
import { connectorFor, settle, TestSurroundings, until } from "./testing.ts";

/** More than one to look for what a single run misses; each has a seed of its own. */
const runs = Number(process.env.FAULT_RUNS ?? 1);
/**
 * With FAULT_SEED=7 and FAULT_RUNS=3 the seeds are 7, 8 and 9. The test's title names the seed, so
 * a failing one can be chosen again; row ids come from randomUUID and still differ.
 */
const firstSeed = Number(process.env.FAULT_SEED ?? 1);
const steps = Number(process.env.FAULT_STEPS ?? 100);

/** The same numbers for the same seed, however often it runs. */
class Random {
  constructor(private state: number) {}

  /**
   * Gives a whole number from 0 up to but not including `limit`. The arithmetic stays within 32
   * bits, `>>> 0` makes it unsigned, and the division brings it to 0 or more but below 1: a
   * quotient of 0.5 with a limit of 3 gives 1.
   */
  below(limit: number): number {
    this.state = (this.state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(this.state ^ (this.state >>> 15), 1 | this.state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return Math.floor((((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32) * limit);
  }

  /**
   * The list must not be empty: below(0) is 0, and the cast would pass undefined off as a value.
   */
  oneOf<Value>(values: readonly Value[]): Value {
    return values[this.below(values.length)] as Value;
  }
}

/** One for each browser alone, and one that they hand to and fro. */
const countedRows = [randomUUID(), randomUUID(), randomUUID()];

/** The service, which is killed and starts again with the same data. */
class FailingService {
  private running: TestService | null = null;
  /**
   * Kept outside the running service, so that a restart goes on from the same moment and time can
   * pass while it is down.
   */
  private time = Date.UTC(2026, 0, 1);
  url = "";

  constructor(private readonly file: string) {}

  async start() {
    if (this.running) return;
    // What a killed process leaves behind.
    rmSync(`${this.file}.lock`, { recursive: true, force: true });
    // The first start has no url and passes 0, by convention any free port. Later starts take the
    // old port again, because the browsers have connected to that address.
    const port = this.url ? Number(new URL(this.url).port) : 0;
    this.running = await startTestService({ file: this.file, port });
    this.running.clock.time = this.time;
    this.url = this.running.url;
  }

  async kill() {
    const { running } = this;
    this.running = null;
    await running?.close();
  }

  pass(ms: number) {
    this.time += ms;
    if (this.running) this.running.clock.time = this.time;
  }

  async setFault(fault: object) {
    if (!this.running) return;
    const body = JSON.stringify(fault);
    const headers = { "Content-Type": "application/json" };
    await fetch(`${this.url}/dev/faults`, { method: "POST", headers, body });
  }
}

/** A browser with two windows on its database. */
class Browser {
  private readonly filename: string;
  private readonly twin;
  private windows: SyncDatabase[] = [];
  private subscription: SyncStreamSubscription | null = null;
  private count = 0;
  /** Rows that only this browser writes: the title that each must have in the end. */
  readonly own = new Map<string, string>();
  /** How often it has counted each row up. */
  readonly counts = new Map<string, number>();
  /** Where such a row has shown an older number again. */
  readonly setbacks: string[] = [];
  /**
   * Outlives `restart`, so a number that falls back while the browser is closed shows as a setback
   * too.
   */
  private readonly lastSeen = new Map<unknown, number>();
  readonly writes: Promise<unknown>[] = [];

  constructor(
    private readonly name: string,
    folder: string,
    surroundings: TestSurroundings,
    private readonly service: FailingService,
    private readonly user: TestUser,
    private readonly random: Random,
    /** Rows that all browsers write. */
    private readonly shared: string[],
  ) {
    this.filename = `${name}.db`;
    this.twin = createSyncEngineTwin({ folder, surroundings });
  }

  get database(): SyncDatabase {
    return this.windows[0] as SyncDatabase;
  }

  async open() {
    const options = {
      schema: SYNC_SCHEMA,
      database: { dbFilename: this.filename },
      flags: { enableMultiTabs: false },
    };
    this.windows = [0, 1].map(() => new this.twin.SyncDatabase(options));
    await Promise.all(this.windows.map((window) => window.init()));
    // The counted rows keep this title, since `write` gives titles to shared and own rows alone.
    // The watch belongs to the new window, so each `open` has to set it up again.
    this.database.watch("SELECT id, position FROM bookmarks WHERE title = 'counted'", [], {
      onResult: ({ rows }) => {
        for (const row of rows) {
          const position = row.position as number;
          const last = this.lastSeen.get(row.id) ?? 0;
          if (position < last) this.setbacks.push(`${last} -> ${position}`);
          this.lastSeen.set(row.id, position);
        }
      },
    });
  }

  async connect() {
    await Promise.all(
      this.windows.map((window) => window.connect(connectorFor(this.service.url, this.user))),
    );
  }

  async close() {
    // Waits for the writes first, as a closed window rejects statements and `countUp` needs the
    // number of affected rows for its sum.
    await Promise.all(this.writes);
    await Promise.all(this.windows.map((window) => window.close()));
  }

  async restart() {
    await this.close();
    await this.open();
    await this.connect();
  }

  crash() {
    this.twin.crash(this.filename);
  }

  async leave() {
    this.subscription?.unsubscribe();
    await Promise.all(this.windows.map((window) => window.disconnect()));
  }

  async subscribe() {
    this.subscription?.unsubscribe();
    const thread = this.random.oneOf(this.shared);
    this.subscription = await this.database
      .syncStream("thread_meta", { thread_id: thread })
      .subscribe({ ttl: 60, priority: 2 });
  }

  /** Does not wait for the answer, which may come from the next core. */
  write() {
    const window = this.random.oneOf(this.windows);
    const id = this.random.oneOf(this.shared);
    const text = `${this.name} ${++this.count}`;
    const { userId, spaceId } = this.user;
    const execute = (sql: string, params: SqlValue[]) => window.execute(sql, params);
    const insertBookmark = (newId: string, title: string): [string, SqlValue[]] => [
      `INSERT INTO bookmarks (id, user_id, space_id, kind, title, position, date_added)
       VALUES (?, ?, ?, 'url', ?, 0, 1) ON CONFLICT DO UPDATE SET title = excluded.title`,
      [newId, userId, spaceId, title],
    ];

    const kinds: (() => Promise<unknown>)[] = [
      () => {
        // The title is noted before the write and not taken back if that fails, so a lost insert
        // shows at the end.
        const ownId = randomUUID();
        this.own.set(ownId, text);
        return execute(...insertBookmark(ownId, text));
      },
      () => {
        // May write an own row again, and then the later title must win. With three own rows there
        // are four candidates; the fresh id keeps the list from being empty at the start.
        const ownId = this.random.oneOf([...this.own.keys(), randomUUID()]);
        this.own.set(ownId, text);
        return execute(...insertBookmark(ownId, text));
      },
      () => execute(...insertBookmark(id, text)),
      () => execute("UPDATE bookmarks SET title = ?, url = ? WHERE id = ?", [text, null, id]),
      () => execute("UPDATE bookmarks SET url = ? WHERE id = ?", [text, id]),
      () => execute("DELETE FROM bookmarks WHERE id = ?", [id]),
      () =>
        execute(
          `INSERT INTO threads (id, user_id, space_id, title, agent_id, sidebar_slot, rolling_summary)
           VALUES (?, ?, ?, ?, 'a', ?, ?) ON CONFLICT DO UPDATE SET title = excluded.title`,
          [id, userId, spaceId, text, this.random.below(9), text],
        ),
      () =>
        execute("UPDATE threads SET sidebar_slot = ?, rolling_summary = ? WHERE id = ?", [
          this.random.below(9),
          text,
          id,
        ]),
      // One row for each scope: what both browsers make becomes one row.
      () =>
        execute(
          `INSERT INTO ai_limits (id, space_id, counter_type, threshold) VALUES (?, ?, ?, ?)`,
          [randomUUID(), spaceId, `counter ${this.random.below(3)}`, this.count],
        ),
      () => execute("UPDATE ai_limits SET threshold = ?", [this.count]),
      // The service refuses these.
      () => execute("UPDATE user_space_memberships SET role = ?", [text]),
      () =>
        execute("INSERT INTO secrets (id, space_id, name) VALUES (?, ?, ?)", [id, spaceId, text]),
      () =>
        window
          .writeTransaction(async (transaction) => {
            await transaction.execute(...insertBookmark(id, text));
            // Touches the counted rows and the other browser's rows too, but neither title nor
            // position, on which the last checks rest.
            await transaction.execute("UPDATE bookmarks SET url = title");
            // One time in three both statements have to vanish again, together with what they put
            // into the queue.
            if (this.random.below(3) === 0) throw new Error("changed my mind");
          })
          .catch(() => {}),
    ];
    const write = this.random.oneOf(kinds)();
    this.writes.push(write.catch(() => {}));
  }

  /**
   * Counts one row up alone, and another only from the other browser's number. So a write that is lost,
   * done twice or sent again after the other's answer shows in the end.
   */
  countUp() {
    const sql = "UPDATE bookmarks SET position = position + 1 WHERE id = ?";
    // 1 for the first browser and 0 for the second. It is both the index of the row counted alone
    // and the remainder that the common row must have.
    const isFirst = Number(this.name === "first");
    const add = async (id: string, condition: string) => {
      const { rowsAffected } = await this.random.oneOf(this.windows).execute(sql + condition, [id]);
      this.counts.set(id, (this.counts.get(id) ?? 0) + rowsAffected);
    };
    // The common row starts at 0, which is even, so the second browser makes it 1, the first then
    // 2, and so on. Until the other's number arrives, further attempts affect 0 rows and add
    // nothing to `counts`. Unlike in `write`, failures are not swallowed and surface where
    // `writes` is awaited.
    this.writes.push(
      add(countedRows[isFirst] as string, ""),
      add(countedRows[2] as string, ` AND position % 2 = ${isFirst}`),
    );
  }

  async isDone(): Promise<boolean> {
    const [row] = await this.database.getAll(
      "SELECT (SELECT count(*) FROM upload_queue) + (SELECT count(*) FROM sync_unconfirmed) AS open",
    );
    // The sum is 0 just when both tables are empty, as a count cannot be negative.
    return row?.open === 0;
  }
}

test.each(Array.from({ length: runs }, (_, run) => firstSeed + run))(
  "two browsers that write under faults end with what the service has (seed %i)",
  async (seed) => {
    const folder = mkdtempSync(join(tmpdir(), "faults-"));
    const random = new Random(seed);
    const surroundings = new TestSurroundings();
    const service = new FailingService(join(folder, "service.db"));
    await service.start();
    const user = await signIn(service.url, "anna");
    const owner = { user_id: user.userId, space_id: user.spaceId };
    const data = { ...owner, kind: "url", title: "counted", position: 0, date_added: 1 };
    // Uploaded before a browser opens, so both count up from the service's rows at position 0 and
    // neither has to insert them.
    await user.upload(countedRows.map((id) => ({ table: "bookmarks", op: "PUT", id, data })));
    const shared = Array.from({ length: 8 }, () => randomUUID());
    const browsers = ["first", "second"].map(
      (name) => new Browser(name, folder, surroundings, service, user, random, shared),
    );
    for (const browser of browsers) {
      await browser.open();
      await browser.connect();
    }
    const pass = (ms: number) => {
      service.pass(ms);
      surroundings.advance(ms);
    };
    // Starting stands here twice against one kill, so a stopped service is likelier to come back
    // than a running one to go down. A draw that does not fit the moment, such as starting a
    // running service, does nothing.
    const faults: (() => unknown)[] = [
      () => service.kill(),
      () => service.start(),
      () => service.start(),
      () => random.oneOf(browsers).crash(),
      () => random.oneOf(browsers).restart(),
      () => random.oneOf(browsers).subscribe(),
      () => pass(random.below(100_000)),
      () => service.setFault({ method: "POST", path: "/sync", status: 503, times: 3 }),
      () => service.setFault({ method: "POST", path: "/sync", lose: true, times: 1 }),
      () => service.setFault({ method: "POST", path: "/sync", lose: true, times: 3 }),
      () => service.setFault({ method: "POST", path: "/sync", lose: true, times: 9 }),
      () => service.setFault({ method: "POST", path: "/sync", delayMs: 1e9, times: 1 }),
      () => service.setFault({ method: "POST", path: "/sync", times: 0 }),
      () => service.setFault({ method: "GET", path: "/sync/connection", lose: true, times: 1 }),
      () => service.setFault({ method: "GET", path: "/sync/connection", delayMs: 1e9, times: 1 }),
      () => service.setFault({ method: "GET", path: "/sync/connection", times: 0 }),
      () => service.setFault({ method: "GET", path: "/auth/token", status: 500, times: 2 }),
    ];

    for (let step = 0; step < steps; step++) {
      random.oneOf(browsers).write();
      for (const browser of browsers) browser.countUp();
      if (random.below(8) === 0) await random.oneOf(faults)();
      // Now and then the network gets the time to answer.
      for (let turn = random.below(20); turn > 0; turn--) await settle();
      if (random.below(3) === 0) pass(random.below(3000));
    }

    // Has to come before the resets, because `setFault` does nothing while the service is down.
    await service.start();
    for (const path of ["/sync", "/sync/connection", "/auth/token"]) {
      for (const method of ["GET", "POST"]) await service.setFault({ method, path, times: 0 });
    }
    for (const browser of browsers) {
      // Comes before the wait for empty queues, or a late local write could fill one after it was
      // found empty.
      await Promise.all(browser.writes);
      await browser.connect();
    }
    await until(async () => {
      pass(2);
      const done = await Promise.all(browsers.map((browser) => browser.isDone()));
      return done.every(Boolean);
    });

    // Uploaded rows that no stream selects leave after 4 hours, and what views had asked for later.
    for (const browser of browsers) await browser.leave();
    // One hour more than the four that such rows stay, spent while both browsers are disconnected.
    pass(5 * 3_600_000);
    for (const browser of browsers) await browser.connect();
    const { token } = await signIn(service.url, "anna");
    const follower = await user.follow(
      { bookmarks: {}, thread_sidebar_heads_auto: {}, space_data: {}, user_spaces_stream: {} },
      { token },
    );
    await follower.caughtUp();
    // The service has refused the new roles and secrets, so memberships must show its own values
    // again and secrets must be empty, whatever the browsers wrote locally.
    const expected = {
      bookmarks: sorted(follower.rowsOf("bookmarks")),
      threads: sorted(follower.rowsOf("thread_sidebar_heads_auto")),
      ai_limits: sorted(follower.rowsOf("space_data").filter((row) => "threshold" in row)),
      user_space_memberships: sorted(follower.rowsOf("user_spaces_stream")),
      secrets: [],
    };
    for (const browser of browsers) {
      for (const [table, rows] of Object.entries(expected)) {
        // The stream of threads leaves out columns.
        const columns = Object.keys(rows[0] ?? { id: "" }).map((name) => `"${name}"`);
        // Inside the template the array of quoted names becomes text with commas between them. A
        // table with no expected rows is read by id alone.
        const read = async () =>
          sorted(await browser.database.getAll(`SELECT ${columns} FROM ${table}`));
        // A timeout is swallowed so that the comparison below fails instead and shows which rows
        // differ.
        await until(async () => (await read()).length === rows.length).catch(() => {});
        expect(await read()).toEqual(rows);
      }
      const titles = new Map(expected.bookmarks.map(({ id, title }) => [id, title]));
      expect(browser.setbacks).toEqual([]);
      for (const [id, title] of browser.own) expect(titles.get(id)).toBe(title);
    }

    for (const id of countedRows) {
      // If the second browser has counted the common row 13 times and the first 12 times, its
      // position must be 25: less means a lost write, more a repeated one.
      const counted = browsers.reduce((sum, { counts }) => sum + (counts.get(id) ?? 0), 0);
      expect(expected.bookmarks.find((row) => row.id === id)?.position).toBe(counted);
    }

    await Promise.all(browsers.map((browser) => browser.close()));
    await service.kill();
    rmSync(folder, { recursive: true });
  },
  600_000,
);

/**
 * Sorts the given array itself, by id as text: SQL without ORDER BY promises no order, and toEqual
 * compares place by place.
 */
const sorted = (rows: SqlRow[]) => rows.sort((a, b) => (String(a.id) < String(b.id) ? -1 : 1));
