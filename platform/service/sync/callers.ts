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
  private readonly leaveListeners = new Set<() => void>();
  private hasAnyoneLeft = false;

  constructor(
    database: Database,
    private readonly rows: SyncedRows,
  ) {
    this.selectSpaces = prepareUserSpaces(database);
    rows.onChange((write) => {
      const isMembership = membershipTables.some((table) => table === write?.table);
      if (isMembership && !write?.after) this.hasAnyoneLeft = true;
    });
    database.onCommit(() => {
      if (!this.hasAnyoneLeft) return;
      this.hasAnyoneLeft = false;
      for (const listener of this.leaveListeners) listener();
    });
    database.onRollback(() => {
      this.known.clear();
      this.hasAnyoneLeft = false;
    });
  }

  /** Calls back once somebody has lost a space, until the returned function is called. */
  onLeave(listener: () => void): () => void {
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
