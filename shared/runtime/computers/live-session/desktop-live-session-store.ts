import type { DesktopTabConfig } from "../../../types/tab-config.ts";
import { DesktopTab } from "./desktop-tab.ts";
import { LiveSessionStore } from "./live-session-store.ts";

/** In the desktop program live sessions have tabs. */
export class DesktopLiveSessionStore extends LiveSessionStore {
  override createTab(id: string, config: DesktopTabConfig): DesktopTab {
    return new DesktopTab(id, config, this.runtime);
  }
}
