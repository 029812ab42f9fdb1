/** How much a page keeps of what it has asked for on demand, and for how long. */
export const SYNC_BUDGET = {
  globalBudgetMb: 512,
  maxOnDemandSubscriptions: 75,
  enforceEveryMs: 60_000,
  /** Rows leave a while after their entry; without a limit, one pass would evict all there is. */
  maxEvictionsForSize: 8,
  /** Who comes back to a view within this time finds its rows, however full the cache is. */
  inactiveGraceMs: 60_000,
  stuckCheckEveryMs: 15_000,
  defaultExplicitTtlSeconds: 14_400,
  maxExplicitTtlSeconds: 604_800,
} as const;
