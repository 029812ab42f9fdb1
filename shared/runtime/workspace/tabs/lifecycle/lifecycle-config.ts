export interface TabLifecycleConfig {
  /** So long unseen, a tab stands still. */
  freezeIdleMs: number;
  /** So long unseen, its content goes. */
  discardIdleMs: number;
  /** Who has just left a tab comes back to it, and it may be at work. So long its content stays. */
  recentlyVisibleMs: number;
  /** So many tabs stay loaded. */
  warmPoolSize: number;
  /** So much memory they may take together. */
  memoryPressureKB: number;
  tickIntervalMs: number;
}

export const tabLifecycleConfig: TabLifecycleConfig = {
  freezeIdleMs: 5 * 60_000,
  discardIdleMs: 30 * 60_000,
  recentlyVisibleMs: 10 * 60_000,
  warmPoolSize: 20,
  memoryPressureKB: 4_000_000,
  tickIntervalMs: 30_000,
};
