import { action, observable } from "mobx";
import type { OpenSidePanel, SidePanelBridge } from "../../../types/extension-bridge.ts";
import type { PanelRect } from "../../../types/overlay.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";

/** The pages that extensions show beside those of tabs. The shell has them, so they outlast this page. */
export class SidePanels {
  /** By the ids of the pages beside which they are open. */
  private readonly panels = observable.map<string, OpenSidePanel>([], { deep: false });

  constructor(private readonly bridge: SidePanelBridge) {}

  start(): Disposer {
    const take = action((panels: OpenSidePanel[]) => {
      this.panels.replace(panels.map((panel) => [panel.browserTabId, panel]));
    });
    this.bridge.list().then(take, () => {});
    return this.bridge.onChanged(take);
  }

  getOpenSidePanelForTab(browserTabId: string): OpenSidePanel | null {
    return this.panels.get(browserTabId) ?? null;
  }

  isSidePanelOpenOnTab(appId: string, browserTabId: string): boolean {
    return this.getOpenSidePanelForTab(browserTabId)?.appId === appId;
  }

  closeSidePanel(browserTabId: string) {
    this.bridge.close({ browserTabId });
  }

  focusSidePanel(browserTabId: string) {
    this.bridge.focus({ browserTabId });
  }

  /** Has it lie where the client has room for it. */
  viewOf(browserTabId: string) {
    return {
      setBounds: (bounds: PanelRect) => this.bridge.setBounds({ browserTabId, bounds }),
      setVisible: (isVisible: boolean) => this.bridge.setVisible({ browserTabId, isVisible }),
    };
  }
}
