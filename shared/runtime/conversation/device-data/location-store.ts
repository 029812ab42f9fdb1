import { observableRef, runInAction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { DeviceLocation } from "../../ground/page/device-location.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";

/** Waking the device's location service holds up the first view, and no message is written this soon. */
const firstReadingDelayMs = 500;

/** Where this device was when last asked; messages to the agent carry it. */
export class LocationStore implements RuntimeModule {
  /** The last one that succeeded. */
  @observableRef accessor reading: DeviceLocation | null = null;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    const refreshForUser = () => {
      if (this.runtime.session.user) void this.refreshReading();
    };
    this.disposers.add(this.runtime.addVisibilityListener(refreshForUser));
    if (!this.runtime.session.user) return;
    const timer = setTimeout(refreshForUser, firstReadingDelayMs);
    this.disposers.add(() => clearTimeout(timer));
  }

  close() {
    this.disposers.dispose();
  }

  async refreshReading(): Promise<void> {
    const reading = await this.runtime.fetchDeviceLocation().catch(() => null);
    if (!reading) return;
    runInAction(() => {
      this.reading = reading;
    });
  }
}
