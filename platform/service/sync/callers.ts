import type { SqlRow } from "#shared/sync/engine.ts";
import type { Database } from "../database.ts";
import { prepareUserSpaces, type TextQuery } from "./stream-sql.ts";
import type { SyncedRows } from "./synced-rows.ts";

/** A user or a computer, and the spaces that it belongs to. */
export interface Caller {
  identity: string;
  spaces: ReadonlySet<string>;
  /** The same ids as JSON and in order, so that two lists can be compared. */
  spaceList: string;
}

/** Gets the memberships that have ended. */
type LeaveListener = (memberships: readonly SqlRow[]) => void;

/** The tables that say which spaces are whose. */
const membershipTables = [
  "spaces",
  "user_space_memberships",
  "computer_space_memberships",
] as const;

/** Knows the spaces of everyone who asks, and looks again only when a membership has changed. */
export class Callers {
  private readonly known = new Map<string, Caller>();
  /** The last change of memberships that the known ones take into account. */
  private version = 0;
  private readonly selectSpaces: TextQuery;
  private readonly leaveListeners = new Set<LeaveListener>();
  /** In the open transaction. */
  private lost: SqlRow[] = [];

  constructor(
    database: Database,
    private readonly rows: SyncedRows,
  ) {
    this.selectSpaces = prepareUserSpaces(database);
    rows.onChange((write) => {
      const isMembership = membershipTables.some((table) => table === write?.table);
      if (isMembership && write?.before && !write.after) this.lost.push(write.before);
    });
    database.onCommit(() => {
      const { lost } = this;
      if (lost.length === 0) return;
      this.lost = [];
      for (const listener of this.leaveListeners) listener(lost);
    });
    database.onRollback(() => {
      this.known.clear();
      this.lost = [];
    });
  }

  /** Calls back once somebody has lost a space, until the returned function is called. */
  onLeave(listener: LeaveListener): () => void {
    this.leaveListeners.add(listener);
    return () => void this.leaveListeners.delete(listener);
  }

  get(identity: string): Caller {
    const version = Math.max(...membershipTables.map((table) => this.rows.lastVersionOf(table)));
    if (version !== this.version) this.known.clear();
    this.version = version;

    const known = this.known.get(identity);
    if (known) return known;
    const spaceList = this.selectSpaces({ ":identity": identity });
    const caller = { identity, spaces: new Set<string>(JSON.parse(spaceList)), spaceList };
    this.known.set(identity, caller);
    return caller;
  }
}
