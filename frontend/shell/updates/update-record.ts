import type { AppUpdateReport, AppUpdateState } from "#shared/types/updates.ts";
import type { Shell } from "../shell.ts";

const pendingStatuses: AppUpdateState["status"][] = [
  "downloaded",
  "available",
  "restart-pending",
  "restarting",
];

/** How it stands with the update of this program, for the service too. */
export class UpdateRecord {
  private current: AppUpdateState = {
    status: "idle",
    version: null,
    reason: null,
    lastChangedAt: null,
  };

  constructor(private readonly shell: Shell) {}

  get state(): AppUpdateState {
    return { ...this.current };
  }

  get report(): AppUpdateReport {
    const { state } = this;
    const appVersion = this.shell.host.app.version || null;
    const isInstalled = state.version !== null && state.version === appVersion;
    const pendingUpdate = pendingStatuses.includes(state.status) && !isInstalled;
    return { ...state, appVersion, pendingUpdate };
  }

  /** What is left out stays as it was. */
  publish(news: Partial<AppUpdateState>) {
    Object.assign(this.current, news, { lastChangedAt: this.shell.clock.now });
  }
}
