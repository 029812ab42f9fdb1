import { once } from "node:events";
import type { Socket } from "node:net";
import { graceMs } from "#shared/device/process-guard.ts";
import { farewell, letterOf, PacketReader, packet, query, syncPacket } from "./packets.ts";
import { yieldsSetting } from "./postgres-orders.ts";
import type { Guest, SharedPostgres } from "./shared-postgres.ts";
import { StatementNames } from "./statement-names.ts";

/** How long a client may say nothing in its turn while others wait. */
const silenceMs = 10_000;

/** How long a statement of the agent may take while others wait, and in any case. */
const yieldsAfterMs = 60_000;
const longestMs = 900_000;

/** A query, a function call, and the ends of other batches and of rows. */
const endsBatch = "QFSHcf";
const changesSettings = /\bset\b|set_config|\breset\b|\bdiscard\b/i;
const makesTemporary = /\btemp(orary)?\b/i;
const copiesBinary = /\bstdin\b.*\bbinary\b/is;
/** "There are no more rows." Where none were expected it means nothing. */
const noRows = packet("c", "");
const noBinaryRows = Buffer.concat([
  packet("d", Buffer.from(`PGCOPY\n\xff\r\n${"\0".repeat(9)}\xff\xff`, "latin1")),
  noRows,
]);
const readyForAnybody = packet("Z", "I");

/** A client at work. In a transaction, or between the messages of one statement, it keeps its turn. */
export class PostgresClient {
  /** Settles once it has gone, and left nothing half done. */
  readonly left: Promise<void>;
  private readonly packets = new PacketReader();
  private readonly names: StatementNames;
  private readonly guest: Guest;
  private readonly yields: boolean;
  /** Packets that Postgres gets at once. */
  private batch: Buffer[] = [];
  /** What has asked for rows that are on their way: Postgres can't wait for them, and is asked again with them. */
  private copying: Buffer[] | null = null;
  private noRows = noRows;
  private working: Promise<void> = Promise.resolve();
  private isRunning = false;
  /** What runs is being ended. */
  private isEnding = false;
  private knownRestarts: number;
  private endTurn: (() => void) | null = null;
  private stopWatching = () => {};
  private lastHeardAt = 0;

  constructor(
    private readonly socket: Socket,
    private readonly postgres: SharedPostgres,
    options: { mark: string; settings: Record<string, string> },
    /** Called for a statement that does not end by itself, though it has to. */
    private readonly onStuck: (reason: string) => void,
  ) {
    this.names = new StatementNames(options.mark);
    this.knownRestarts = postgres.restarts;
    this.yields = yieldsSetting in options.settings;
    this.guest = { settings: JSON.stringify(options.settings), hasSet: false };
    socket.on("error", () => {});
    socket.on("data", (chunk) => {
      this.lastHeardAt = performance.now();
      for (const message of this.packets.read(chunk)) this.take(message);
    });
    this.left = new Promise((resolve) => {
      socket.once("close", () => resolve(this.leave()));
    });
  }

  cancel(): void {
    if (!this.isRunning || this.isEnding) return;
    this.isEnding = true;
    this.endStatement(graceMs, () => true, "this statement was cancelled");
  }

  /** Its session has something that ends with Postgres. */
  get hasTemporaryTables(): boolean {
    return this.postgres.temporaryTables.has(this.guest);
  }

  /** Ends the connection, also when the other side hears nothing. */
  async dismiss(code: string, reason: string): Promise<void> {
    if (this.socket.destroyed) return;
    this.socket.write(farewell(code, reason));
    this.socket.destroySoon();
    const timer = setTimeout(() => this.socket.destroy(), graceMs);
    await once(this.socket, "close");
    clearTimeout(timer);
  }

  private take(message: Buffer) {
    const letter = letterOf(message);
    if (letter === "X") {
      this.socket.end();
      return;
    }
    this.batch.push(message);
    if (!endsBatch.includes(letter)) return;
    const { batch } = this;
    this.batch = [];
    this.working = this.working.then(() => this.run(batch));
  }

  private async run(batch: Buffer[]) {
    const hasRows = "cf".includes(letterOf(batch.at(-1)));
    // Some clients send rows before they are asked. Nobody wants them when the request has failed.
    if (this.socket.destroyed || (hasRows && !this.copying)) return;
    this.stopWatching();
    this.endTurn ??= await this.postgres.takeTurn();
    if (this.socket.destroyed) return;
    this.isRunning = true;
    if (this.yields) this.limit();
    const isReady = this.copying ? await this.copy(this.copying, batch) : await this.answer(batch);
    this.isRunning = false;
    this.isEnding = false;
    this.stopWatching();
    if (isReady) {
      this.endTurn();
      this.endTurn = null;
    } else {
      // It may be sending rows.
      const isSilent = () => performance.now() - this.lastHeardAt >= silenceMs;
      const isInTheWay = () => this.postgres.isWanted && isSilent();
      this.watch(silenceMs, isInTheWay, () => {
        const reason = "others were waiting for the end of your transaction, which has been undone";
        void this.dismiss("25P03", reason);
      });
    }
  }

  /** Answers whether others may take their turn. */
  private async answer(batch: Buffer[]): Promise<boolean> {
    this.note(batch);
    await this.postgres.receive(this.guest);
    await this.prepareAgain();
    const lost = this.names.lostUnnamed(batch);
    const messages = [...lost, ...batch.map((message) => this.names.translate(message))];
    let answer = await this.postgres.ask(Buffer.concat([...messages, this.noRows]));
    const copy = findCopy(answer);
    if (copy && !copy.isFirst) {
      void this.dismiss("0A000", "COPY FROM STDIN has to come alone");
      return false;
    }
    if (copy) this.copying = messages.filter((message) => letterOf(message) !== "S");
    // The first packet says that the lost statement is there again.
    this.socket.write(answer.subarray(lost.length && letterOf(answer) === "1" ? 5 : 0, copy?.end));
    // It has taken the end of the batch for one of the rows.
    if (copy && letterOf(batch.at(-1)) === "S") answer = await this.postgres.ask(syncPacket);
    return letterOf(batch.at(-1)) !== "H" && isReadyForAnybody(answer);
  }

  private async prepareAgain() {
    const { restarts } = this.postgres;
    if (this.knownRestarts === restarts) return;
    this.knownRestarts = restarts;
    await this.postgres.ask(Buffer.concat([...this.names.makeAll(), syncPacket]));
  }

  private note(batch: Buffer[]) {
    for (const message of batch) {
      if (!"QP".includes(letterOf(message))) continue;
      const sql = message.toString("latin1");
      this.guest.hasSet ||= changesSettings.test(sql);
      if (makesTemporary.test(sql)) this.postgres.temporaryTables.add(this.guest);
      this.noRows = copiesBinary.test(sql) ? noBinaryRows : noRows;
    }
  }

  private async copy(request: Buffer[], rows: Buffer[]): Promise<boolean> {
    this.copying = null;
    await this.postgres.receive(this.guest);
    const answer = await this.postgres.ask(Buffer.concat([...request, ...rows]));
    this.socket.write(answer.subarray(findCopy(answer)?.end));
    return isReadyForAnybody(answer);
  }

  private limit() {
    const endsAt = performance.now() + longestMs;
    const isTooLong = () => this.postgres.isWanted || performance.now() > endsAt;
    const reason = "this took more than a minute while others waited, or more than 15";
    this.endStatement(yieldsAfterMs, isTooLong, reason);
  }

  /** Unless it ends by itself before. */
  private endStatement(afterMs: number, holds: () => boolean, reason: string) {
    this.watch(afterMs, holds, () => {
      this.isEnding = true;
      this.onStuck(reason);
    });
  }

  /** Calls back after so long, but not before that holds. */
  private watch(afterMs: number, holds: () => boolean, callback: () => void) {
    this.stopWatching();
    const look = () => (holds() ? callback() : this.watch(1000, holds, callback));
    const timer = setTimeout(look, afterMs);
    this.stopWatching = () => clearTimeout(timer);
  }

  private async leave() {
    if (this.isRunning && !this.isEnding) {
      this.endStatement(graceMs, () => this.postgres.isWanted, "its client has gone");
    }
    await this.working;
    this.stopWatching();
    const leftovers = this.names.closeAll();
    const { temporaryTables } = this.postgres;
    if (temporaryTables.delete(this.guest) && temporaryTables.size === 0) {
      leftovers.push(query("DISCARD TEMP"));
    }
    if (!this.endTurn && leftovers.length === 0) return;
    this.endTurn ??= await this.postgres.takeTurn();
    // The first ends a statement that is half sent.
    await this.postgres.ask(
      Buffer.concat([syncPacket, query("ROLLBACK"), ...leftovers, syncPacket]),
    );
    this.endTurn();
  }
}

function isReadyForAnybody(answer: Buffer): boolean {
  return answer.subarray(-readyForAnybody.length).equals(readyForAnybody);
}

/** Where Postgres has asked for rows, and whether it had done anything before. */
function findCopy(answer: Buffer): { end: number; isFirst: boolean } | null {
  let isFirst = true;
  for (let at = 0; at < answer.length; ) {
    const end = at + 1 + answer.readUInt32BE(at + 1);
    const letter = String.fromCharCode(answer[at] ?? 0);
    if (letter === "G") return { end, isFirst };
    if (letter === "C" || letter === "D") isFirst = false;
    at = end;
  }
  return null;
}
