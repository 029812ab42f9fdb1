/*
 * Joins the stored limits of a space with the full list of counters, and writes changes back per
 * counter. Reading goes through the live rows in limits, writing through SettingRows or a direct
 * delete; thresholds is computed again when the rows change.
 */
import { computed } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import { selectAiLimits } from "../../../sync/queries/spaces.ts";
import { type AiLimitCounter, aiLimitCounters } from "../../../types/tool-policy.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import { SettingRows } from "./setting-rows.ts";

interface AiLimitRow extends SqlRow {
  id: string;
  counter_type: AiLimitCounter;
  threshold: number;
}

/** How much the agent may do in each reply before it has to ask. */
export class AiLimitsStore {
  private readonly limits: SpaceRows<AiLimitRow>;
  private readonly written: SettingRows;

  constructor(private readonly runtime: AppRuntime) {
    this.limits = new SpaceRows(runtime, selectAiLimits);
    this.written = new SettingRows(runtime, "ai_limits");
  }

  close() {
    this.limits.close();
  }

  /** Null for a counter without a limit. */
  @computed get thresholds(): ReadonlyMap<AiLimitCounter, number | null> {
    const stored = new Map(this.limits.rows.map((row) => [row.counter_type, row.threshold]));
    // Each known counter gets an entry, in the order of aiLimitCounters, and rows of other
    // counters drop out. A stored threshold of 0 stays 0, because ?? replaces only a missing
    // value.
    return new Map(aiLimitCounters.map((counter) => [counter, stored.get(counter) ?? null]));
  }

  async setThreshold(counter: AiLimitCounter, threshold: number): Promise<void> {
    if (!this.runtime.space.currentSpaceId) return;
    // No row yet means an undefined id, so the counter is also passed in the last argument.
    const row = this.limits.rows.find(({ counter_type }) => counter_type === counter);
    await this.written.set(counter, row?.id, { threshold }, { counter_type: counter });
  }

  async clearThreshold(counter: AiLimitCounter): Promise<void> {
    const { db, space } = this.runtime;
    // Both conditions are needed: the space keeps the limits of other spaces, the counter keeps
    // the other limits of this one.
    const where = "space_id = ? AND counter_type = ?";
    await db.delete("ai_limits", where, [space.currentSpaceId, counter]);
  }
}
