import { action, observable, observableRef, runInAction } from "mobx";
import { PendingIdReservations } from "../../../sync/scope-key.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { insertSyncedRow, upsertSyncedRow } from "../../ground/db/synced-rows.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";

const noPreferences = {
  locale: null as string | null,
  theme_mode: null as string | null,
  default_model_id: null as string | null,
  effort_by_model: null as string | null,
  cost_tier_by_model: null as string | null,
  incognito: null as number | null,
  default_mode: null as string | null,
  dismissed_announcements: null as string | null,
  onboarding_step: null as string | null,
};

export type SettingsPatch = Partial<typeof noPreferences>;

export type Settings = typeof noPreferences & {
  id: string;
  user_id: string;
  created_at: number;
  updated_at: number;
};

export const selectSettings = "SELECT * FROM settings WHERE user_id = ? LIMIT 1";

/** The settings of one user. Every write goes through here, so this device makes one row at most. */
export class SettingsRow {
  /** With what has been written and is not back yet. */
  @observableRef accessor current: Settings | null = null;
  @observable accessor loaded = false;
  /** What the local database answered last. */
  private stored: Settings | null = null;
  /** Writes under way: an answer that was read before them must not take a choice back. */
  private readonly pending = new Set<SettingsPatch>();
  private readonly reservations = new PendingIdReservations();

  constructor(
    private readonly runtime: AppRuntime,
    readonly userId: string,
  ) {}

  watch(onAnswer: () => void): Disposer {
    const take = ([row]: unknown[]) => {
      this.takeAnswer((row as Settings | undefined) ?? null);
      onAnswer();
    };
    return this.runtime.db.watchRows(selectSettings, [this.userId], take, runInAction);
  }

  /** Holds at once. A failure takes nothing back: the next answer shows what is stored. */
  async write(patch: SettingsPatch): Promise<void> {
    const written = this.persist(patch);
    this.show(patch);
    this.pending.add(patch);
    await written.finally(() => this.pending.delete(patch));
  }

  private get scope() {
    return { user_id: this.userId };
  }

  private takeAnswer(row: Settings | null) {
    if (row) this.reservations.clear("settings", this.scope);
    this.stored = row;
    this.current = row;
    this.loaded = true;
    for (const patch of this.pending) this.show(patch);
  }

  private persist(patch: SettingsPatch): Promise<unknown> {
    const { runtime, reservations, scope } = this;
    if (this.stored) return runtime.db.update("settings", patch, "id = ?", [this.stored.id]);
    const fields = { ...scope, ...patch };
    const reserved = reservations.get("settings", scope);
    if (reserved) return upsertSyncedRow(runtime, "settings", reserved, fields, fields);
    const id = reservations.reserve("settings", scope);
    return insertSyncedRow(runtime, "settings", { id, ...fields });
  }

  @action private show(patch: SettingsPatch) {
    const now = Date.now();
    const before = this.current ?? {
      ...noPreferences,
      ...this.scope,
      id: this.reservations.reserve("settings", this.scope),
      created_at: now,
    };
    this.current = { ...before, ...patch, updated_at: now };
  }
}
