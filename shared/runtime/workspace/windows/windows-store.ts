import { t } from "@lingui/core/macro";
import { computed } from "mobx";
import type { TabConfig } from "../../../types/tab-config.ts";
import type { WindowSnapshot } from "../../../types/windows.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { EmptyModule } from "../../ground/stores/runtime-module.ts";
import { formatWindowTitle } from "./window-title.ts";

/** The title of this window, on a platform that opens no others. */
export class WindowsStore extends EmptyModule {
  constructor(protected readonly runtime: AppRuntime) {
    super();
  }

  @computed get appWindowTitle(): string | null {
    const { panes, session, space } = this.runtime;
    return formatWindowTitle({
      accountLabel: this.accountLabel,
      spaceName: space.currentSpace?.name,
      tabTitle: panes.activePane.shownTab?.title,
      hasActiveSession: session.hasActiveSession,
    });
  }

  /** Whether a window was opened for the closed one. */
  async restoreFromSnapshot(_snapshot: WindowSnapshot, _sessionId: string): Promise<boolean> {
    return false;
  }

  /** A user who leaves this device leaves no closed windows. */
  async forgetClosed(_userId: string): Promise<void> {}

  /** Whether a window of the same user and space was opened with this tab. */
  async openTabInNewWindowForCurrentScope(_config: TabConfig): Promise<boolean> {
    return false;
  }

  openUrlInNewWindowForCurrentScope(url: string, title?: string): Promise<boolean> {
    return this.openTabInNewWindowForCurrentScope({
      type: "browser",
      url,
      ...(title && { title }),
    });
  }

  /** Shows an outside service's sign-in page: in a window of its own, else in this one. */
  async openExternalAuthUrlForCurrentScope(url: string, title?: string): Promise<boolean> {
    const hasWindow = await this.openUrlInNewWindowForCurrentScope(url, title);
    if (!hasWindow) await this.runtime.panes.navigation.smartOpenUrl(url);
    return true;
  }

  private get accountLabel(): string | null {
    const { accountGate, session } = this.runtime;
    if (!accountGate.fullscreenPickerVisible) return session.authModalVisible ? t`Sign in` : null;
    if (accountGate.view === "device") return t`Device sessions`;
    return accountGate.showLogin ? t`Sign in` : t`Choose a space`;
  }
}
