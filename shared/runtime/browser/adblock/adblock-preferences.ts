/*
 * Reads and changes the ad-block switch and the allowlisted hosts. Both reads go through
 * `current`, which takes the synced row while a user and a space are known, and a copy in the
 * device's storage otherwise. Both setters go through `write`, which picks the same side and
 * changes what is shown before it stores anything.
 */
import { computed, observable } from "mobx";
import { listOf, parseJson } from "../../../json.ts";
import { deterministicUuid } from "../../../sync/deterministic-uuid.ts";
import { selectAdblockPreferences } from "../../../sync/queries/browser-preferences.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { upsertSyncedRow } from "../../ground/db/synced-rows.ts";
import { readJson } from "../../ground/storage/read-json.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";

type PreferencesRow = {
  id: string;
  enabled: number | null;
  /** A list in JSON. */
  allowlist_hosts: string | null;
};

type Change = Partial<Omit<PreferencesRow, "id">>;

const table = "browser_adblock_preferences";
const storageKey = "adblock-preferences";
const unchanged: PreferencesRow = { id: "", enabled: null, allowlist_hosts: null };

/** The preferences of the user in the open space. Who has neither keeps them on this device. */
export class AdblockPreferences {
  private readonly table: SpaceRows<PreferencesRow>;
  private readonly ofDevice = observable.box<PreferencesRow | null>(null, { deep: false });

  constructor(private readonly runtime: AppRuntime) {
    this.table = new SpaceRows(runtime, (spaceId, userId) =>
      selectAdblockPreferences(userId, spaceId),
    );
  }

  close() {
    this.table.close();
  }

  /**
   * Only a stored 0 turns it off: null, as in `unchanged`, counts as on.
   */
  get enabled(): boolean {
    return this.current.enabled !== 0;
  }

  @computed get allowlist(): ReadonlySet<string> {
    const hosts = listOf(parseJson(this.current.allowlist_hosts));
    return new Set(hosts.filter((host) => typeof host === "string"));
  }

  /**
   * Without a scope, storage is read directly, so there is nothing to wait for.
   */
  get isRead(): boolean {
    return !this.scope || this.table.isRead;
  }

  async whenRead(): Promise<void> {
    if (this.scope) await this.table.whenRead();
  }

  setEnabled(isEnabled: boolean) {
    this.write({ enabled: isEnabled ? 1 : 0 });
  }

  setAllowlist(hosts: Iterable<string>) {
    this.write({ allowlist_hosts: JSON.stringify([...hosts].sort()) });
  }

  private get scope() {
    const { session, space } = this.runtime;
    const user_id = session.user?.id;
    const space_id = space.currentSpaceId;
    return user_id && space_id ? { user_id, space_id } : null;
  }

  private get current(): PreferencesRow {
    if (this.scope) return this.table.rows[0] ?? unchanged;
    // The box is null until the first change here; until then storage is read, and keys it lacks
    // keep the defaults of `unchanged`.
    return this.ofDevice.get() ?? { ...unchanged, ...readJson(this.runtime.storage, storageKey) };
  }

  /** Holds at once. */
  private write(change: Change) {
    const { scope, current, runtime } = this;
    const changed = { ...current, ...change };
    if (!scope) {
      this.ofDevice.set(changed);
      return runtime.storage.set(storageKey, JSON.stringify(changed));
    }
    // Each device gives it the same id.
    const id = current.id || deterministicUuid(scope.user_id, `${table} ${scope.space_id}`);
    this.table.change(() => [{ ...changed, id }]);
    // Only the changed column is passed on, so one device's switch does not overwrite an allowlist
    // edited on another. A failure is dropped, and the local change stays.
    upsertSyncedRow(runtime, table, id, change, { ...scope, ...change }).catch(() => {});
  }
}
