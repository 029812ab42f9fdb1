import { EventEmitter } from "node:events";
import type { Row } from "#shared/sync/schema.ts";
import type { ComputerReport } from "#shared/types/computer-line.ts";
import type { TimerClock } from "../contract.ts";
import type { Database } from "../database.ts";
import type { SyncedRows } from "../sync/synced-rows.ts";
import { until } from "../until.ts";
import type { ComputerLine } from "./computer-line.ts";
import type { ComputerRows } from "./computer-rows.ts";

/** Tables of which a computer is told what concerns it. */
const toldTables = new Set(["computer_space_memberships", "spaces"]);

const restartCode = 1012;

/** The computers whose programs are connected. Their rows say so to everybody. */
export class ConnectedComputers {
  private readonly lines = new Map<string, ComputerLine>();
  /** What each was told last of its name and its spaces. */
  private readonly told = new WeakMap<ComputerLine, string>();
  /** Emits the line of each program that connects or has gone, and the id of a computer that is online. */
  private readonly events = new EventEmitter();
  /** The service ends: nothing is asked of a computer any more. */
  isClosed = false;

  constructor(
    private readonly database: Database,
    rows: SyncedRows,
    private readonly computers: ComputerRows,
    private readonly clock: TimerClock,
  ) {
    rows.onCommitted(
      (write) => !write || toldTables.has(write.table),
      () => {
        for (const line of this.lines.values()) this.tellMetadata(line);
      },
    );
  }

  /** A service that was killed has left the rows of its computers as they were. */
  start(): void {
    const sql = "SELECT id FROM computers WHERE connection_state = 'online'";
    for (const { id } of this.database.all(sql)) {
      this.computers.write(String(id), { connection_state: "offline" });
    }
  }

  close(): void {
    this.isClosed = true;
    for (const line of this.lines.values()) this.remove(line);
  }

  get all(): ComputerLine[] {
    return [...this.lines.values()];
  }

  find(computerId: string | null | undefined): ComputerLine | undefined {
    return this.lines.get(computerId ?? "");
  }

  onConnect(listener: (line: ComputerLine) => void): void {
    this.events.on("connected", listener);
  }

  /** Not for a line that a newer one has taken the place of. */
  onDisconnect(listener: (line: ComputerLine) => void): void {
    this.events.on("gone", listener);
  }

  /** Nothing when no program has connected as this computer in time. */
  async waitFor(computerId: string, timeoutMs: number): Promise<ComputerLine | undefined> {
    const isThere = () => this.find(computerId) !== undefined;
    await until(isThere, this.events, computerId, this.clock, timeoutMs);
    return this.find(computerId);
  }

  /** The newest program speaks for its computer: an older connection may only seem to stand. */
  add(line: ComputerLine, report: ComputerReport): void {
    const { computerId } = line;
    this.lines.get(computerId)?.end();
    this.lines.set(computerId, line);
    line.send({ type: "welcome" });
    this.tellMetadata(line);
    this.computers.write(computerId, {
      ...this.valuesOf(computerId, report),
      connection_state: "online",
    });
    this.events.emit(computerId);
    this.events.emit("connected", line);
  }

  note(line: ComputerLine, report: ComputerReport): void {
    const { computerId } = line;
    if (this.find(computerId) !== line) return;
    this.computers.write(computerId, this.valuesOf(computerId, report));
  }

  /** Ends the connection of a program, which comes back. A linked one does not if the code says that it was removed. */
  hangUp(computerId: string, code = restartCode): void {
    const line = this.find(computerId);
    line?.hangUp(code);
    if (line) this.remove(line);
  }

  remove(line: ComputerLine): void {
    line.end();
    const { computerId } = line;
    if (this.lines.get(computerId) !== line) return;
    this.lines.delete(computerId);
    this.computers.write(computerId, { connection_state: "offline" });
    this.events.emit("gone", line);
  }

  /** A device only proposes where the agent works on it: its user may have chosen another folder. */
  private valuesOf(computerId: string, report: ComputerReport): Partial<Row<"computers">> {
    const { type, workspace_path } = this.computers.read(computerId) ?? {};
    return { ...report, ...(type === "device" && workspace_path && { workspace_path }) };
  }

  private tellMetadata(line: ComputerLine) {
    const { computerId } = line;
    const found = this.database.all(
      `SELECT spaces.id, name, logo_path AS logoPath, label
       FROM computer_space_memberships AS membership JOIN spaces ON spaces.id = space_id
       WHERE computer_id = ? AND deleted_at IS NULL ORDER BY membership.created_at, spaces.id`,
      [computerId],
    );
    const spaces = found.map(({ id, name, logoPath }) => {
      return {
        id: String(id),
        name: String(name),
        ...(logoPath && { logoPath: String(logoPath) }),
      };
    });
    const metadata = { computerId, computerLabel: String(found[0]?.label ?? ""), spaces };
    const text = JSON.stringify(metadata);
    if (this.told.get(line) === text) return;
    this.told.set(line, text);
    line.send({ type: "metadata-update", ...metadata });
  }
}
