/*
 * Polls the system's memory once the page is idle and turns the free share into a level that
 * observers can follow. Each usable sample passes from forceSample to note, which sets the level
 * and the last sample together. Without a bridge nothing is read and the level stays "none".
 */
import { action, observable } from "mobx";
import type { MemorySample, TabSignalsBridge } from "../../../../types/tab-signals.ts";
import { whenIdle } from "../../../ground/page/when-idle.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../../ground/stores/runtime-module.ts";

export type MemoryPressureLevel = "none" | "moderate" | "critical";

const pollIntervalMs = 5000;

/** Shares of the system's memory. */
const thresholdModerate = 0.15;
const thresholdCritical = 0.05;

/** How short the system is of memory. While it is, tabs out of sight give theirs back. */
export class MemoryPressureStore implements RuntimeModule {
  @observable accessor level: MemoryPressureLevel = "none";
  lastSampleKB: (MemorySample["system"] & { sampledAt: number }) | null = null;
  private readonly disposers = new Disposers();

  constructor(private readonly bridge: Partial<TabSignalsBridge["memory"]> = {}) {}

  init() {
    this.disposers.add(
      whenIdle(() => {
        void this.forceSample();
        const timer = setInterval(() => void this.forceSample(), pollIntervalMs);
        // The timer exists only once the idle callback has run, so its disposer is added here.
        this.disposers.add(() => clearInterval(timer));
      }),
    );
  }

  close() {
    this.disposers.dispose();
  }

  async forceSample(): Promise<void> {
    const sample = await this.bridge.sample?.().catch(() => null);
    // A failed or empty sample leaves the last level standing, as does a total of zero, which
    // cannot be divided by.
    if (sample && sample.system.total > 0) this.note(sample.system);
  }

  @action private note({ free, total }: MemorySample["system"]) {
    const ratio = free / total;
    this.lastSampleKB = { free, total, sampledAt: Date.now() };
    // With 10 free of 100 the ratio 0.1 is below 0.15 but not 0.05, hence "moderate"; exactly 0.15
    // stays "none".
    this.level = "none";
    if (ratio < thresholdModerate) this.level = "moderate";
    if (ratio < thresholdCritical) this.level = "critical";
  }
}
