import { compareStructural, reaction, runInAction } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import { selectComputerSpaces } from "../../../sync/queries/spaces.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { spaceFromRow } from "../../session/spaces/space-from-row.ts";

/** Knows the spaces of which this device's computer is a member, and has the accounts remember them for who signs out. */
export class DeviceSpaces {
  private stopFollowing: Disposer | null = null;
  private stopWatch: Disposer | null = null;

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    this.stopFollowing ??= reaction(
      // Each identity has a database of its own.
      () => [this.runtime.computer.deviceComputerId, this.runtime.session.activeSession] as const,
      ([computerId]) => this.follow(computerId),
      { fireImmediately: true, equals: compareStructural },
    );
  }

  close() {
    this.stopFollowing?.();
    this.stopFollowing = null;
    this.stopWatch?.();
    this.stopWatch = null;
  }

  private follow(computerId: string | null) {
    const { accounts, computer, db } = this.runtime;
    this.stopWatch?.();
    this.stopWatch = null;
    const [sql, params] = selectComputerSpaces(computerId);
    if (!computerId || sql === null) {
      if (computer.computerSpaces.length > 0) computer.syncComputerSpaces([]);
      return;
    }
    const remembered = accounts.getComputerSpaces(computerId);
    if (computer.computerSpaces.length === 0 && remembered.length > 0) {
      computer.syncComputerSpaces(remembered);
    }
    const onRows = (rows: readonly SqlRow[]) => {
      // A database that has just been made knows of none.
      if (rows.length === 0) return;
      const spaces = rows.map(spaceFromRow);
      computer.syncComputerSpaces(spaces);
      accounts.updateComputerSpaces(computerId, spaces).catch(() => {});
    };
    this.stopWatch = db.watchRows(sql, params, onRows, runInAction);
  }
}
