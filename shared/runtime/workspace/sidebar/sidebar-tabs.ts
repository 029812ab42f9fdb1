import { t } from "@lingui/core/macro";
import { action, computed, observable, reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { Timer } from "../../ground/stores/timer.ts";
import { HomeRows } from "./home-rows.ts";

export type SidebarTab = "home" | "chats" | "drive";
export type SidebarConnectionState = "online" | "offline" | "connecting";

/** A state shows at least this long, so that a line that comes and goes does not flicker. */
const holdMs = 3000;

/** The bar at the foot of the sidebar: which of its tabs shows, and how the line stands. */
export class SidebarTabs {
  @observable accessor active: SidebarTab = "chats";
  @observable accessor shownConnectionState: SidebarConnectionState = "online";
  readonly home: HomeRows;

  private readonly hold = new Timer();
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.home = new HomeRows(runtime);
  }

  init() {
    this.disposers.add(
      reaction(
        () => ({ userId: this.runtime.session.user?.id, state: this.connectionState }),
        ({ userId, state }, before) => {
          // Every session opens without a line; that is news only if it stays so.
          if (userId !== before?.userId && state !== "online") this.holdShownState();
          this.showConnectionState();
        },
        { fireImmediately: true },
      ),
    );
  }

  close() {
    this.disposers.dispose();
    this.hold.stop();
    this.home.close();
  }

  @computed get connectionState(): SidebarConnectionState {
    const { session, syncStatus } = this.runtime;
    if (!session.user) return "online";
    if (syncStatus.connecting) return "connecting";
    if (!syncStatus.connected) return "offline";
    return syncStatus.downloadError ? "connecting" : "online";
  }

  get connectionLabel(): string | null {
    if (this.shownConnectionState === "online") return null;
    return this.connectionBusy ? t`Connecting` : t`Offline`;
  }

  get connectionBusy(): boolean {
    return this.shownConnectionState === "connecting";
  }

  @action select(tab: SidebarTab) {
    this.active = tab;
  }

  @action showConnectionState() {
    if (this.hold.isRunning || this.connectionState === this.shownConnectionState) return;
    this.shownConnectionState = this.connectionState;
    this.holdShownState();
  }

  private holdShownState() {
    this.hold.start(holdMs, () => this.showConnectionState());
  }
}
