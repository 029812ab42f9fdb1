export interface TabLifecycleConfig {
  /** So long unseen, a tab stands still. */
  freezeIdleMs: number;
  /** So long unseen, its content goes. */
  discardIdleMs: number;
  /** So many tabs stay loaded. */
  warmPoolSize: number;
  /** So much memory they may take together. */
  memoryPressureKB: number;
  tickIntervalMs: number;
}

export const tabLifecycleConfig: TabLifecycleConfig = {
  freezeIdleMs: 5 * 60_000,
  discardIdleMs: 30 * 60_000,
  warmPoolSize: 20,
  memoryPressureKB: 4_000_000,
  tickIntervalMs: 30_000,
};
