/*
 * Checks the level for three shares of free memory, and that a later sample with a total of zero
 * changes neither level nor last sample.
 */
import { expect, test } from "vitest";
import { MemoryPressureStore } from "./memory-pressure-store.ts";

test.each([
  [4, 100, "critical"],
  [10, 100, "moderate"],
  [15, 100, "none"],
])("%i free of %i is %s", async (free, total, level) => {
  const system = { free, total };
  const store = new MemoryPressureStore({ sample: async () => ({ system, appMetrics: [] }) });
  await store.forceSample();
  system.total = 0;
  await store.forceSample();
  expect([store.level, store.lastSampleKB?.total]).toEqual([level, total]);
});
