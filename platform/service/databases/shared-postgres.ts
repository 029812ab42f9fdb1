import { Worker } from "node:worker_threads";
import { letterOf, PacketReader, query } from "./packets.ts";

/** What one client has of its own in the session that all share. */
export interface Guest {
  /** As JSON. */
  settings: string;
  /** They may have changed since. */
  hasSet: boolean;
}

const resetPacket = query("RESET SESSION AUTHORIZATION; RESET ALL");
const readSettings = query(
  `SELECT json_object_agg(name, setting) FROM (
    SELECT name, setting FROM pg_settings WHERE source = 'session' AND name NOT LIKE 'transaction%'
    UNION ALL SELECT 'role', current_setting('role')
  ) AS settings`,
);

/** Postgres in a thread of its own. It has one session, in which its clients take turns. */
export class SharedPostgres {
  /** What a client is told once it is in. */
  readonly greeting: Promise<Buffer>;
  /** Who may have made some. All see them, so they go with the last of these. */
  readonly temporaryTables = new Set<Guest>();
  /** How often it has begun anew: what clients had prepared before is lost. */
  restarts = 0;
  private thread: Worker;
  /** Settles once it can be asked. */
  private started: Promise<Buffer>;
  private giveUp = () => {};
  private lastTurn: Promise<void> = Promise.resolve();
  private waiting = 0;
  private lastGuest: Guest = { settings: "{}", hasSet: false };

  /** @param onEnd is told whether Postgres has closed its files. */
  constructor(
    private readonly script: string,
    private readonly folder: string,
    private readonly onEnd: (hasClosed: boolean) => void,
  ) {
    this.thread = this.start();
    this.started = this.nextAnswer();
    this.greeting = this.started;
  }

  /** Others wait for their turn. */
  get isWanted(): boolean {
    return this.waiting > 0;
  }

  /** Has it write what it holds in memory, and end. */
  close(): void {
    this.thread.postMessage(null);
  }

  /** Ends a statement in the only way there is, and goes on with what was committed. Its client gets an empty answer. */
  restart(): void {
    const { giveUp, thread } = this;
    const beginAnew = async () => {
      await thread.terminate();
      this.thread = this.start();
      return this.nextAnswer();
    };
    thread.removeAllListeners("exit");
    this.started = beginAnew();
    void this.started.then(giveUp);
    this.restarts++;
    this.lastGuest = { settings: "{}", hasSet: false };
    this.temporaryTables.clear();
  }

  /** Waits until no other client is at work. The answer ends the turn. */
  async takeTurn(): Promise<() => void> {
    this.waiting++;
    const end = await this.nextTurn();
    this.waiting--;
    return end;
  }

  /** Has all that is in memory written to the files, which then stay as they are until `save` returns. Nobody has to go for it. */
  async writeFiles(save: () => Promise<void>): Promise<void> {
    const end = await this.nextTurn();
    // The last client may have taken a role that may not do this, and keeps it, with all that it has set.
    await this.ask(query("SET LOCAL ROLE none; CHECKPOINT"));
    const saved = save();
    end();
    await saved;
  }

  /** Begins the turn of a guest with the settings that it had. */
  async receive(guest: Guest): Promise<void> {
    const last = this.lastGuest;
    if (last === guest) return;
    if (last.hasSet) Object.assign(last, { settings: await this.readSettings(), hasSet: false });
    if (last.settings !== guest.settings) await this.ask(settingsQuery(guest.settings));
    this.lastGuest = guest;
  }

  /** Only for who has the turn, and only one at a time. */
  async ask(message: Uint8Array): Promise<Buffer> {
    await this.started;
    const answer = this.nextAnswer();
    this.thread.postMessage(message);
    return answer;
  }

  private async nextTurn(): Promise<() => void> {
    const before = this.lastTurn;
    let end = () => {};
    this.lastTurn = new Promise((resolve) => {
      end = resolve;
    });
    await before;
    return end;
  }

  private start(): Worker {
    const thread = new Worker(this.script, { workerData: this.folder });
    thread.on("error", console.error);
    thread.once("exit", (code) => this.onEnd(code === 0));
    return thread;
  }

  private nextAnswer(): Promise<Buffer> {
    return new Promise((resolve) => {
      this.giveUp = () => resolve(Buffer.alloc(0));
      this.thread.once("message", (chunks: Uint8Array[]) => resolve(Buffer.concat(chunks)));
    });
  }

  private async readSettings(): Promise<string> {
    for (const packet of new PacketReader().read(await this.ask(readSettings))) {
      // Behind the number of columns, and the length of the first.
      if (letterOf(packet) === "D") return packet.toString("utf8", 11);
    }
    return "{}";
  }
}

/** Leaves out what Postgres does not know. */
function settingsQuery(settings: string): Buffer {
  const text = settings.replaceAll("'", "''");
  const sql = `SELECT set_config(key, value, false) FROM json_each_text('${text}')
    WHERE key = 'role' OR lower(key) IN (SELECT lower(name) FROM pg_settings)`;
  return Buffer.concat([resetPacket, query(sql)]);
}
