import { when } from "mobx";
import type { TabsBridge } from "../../../types/tab-drag.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { parseStoredTabConfig } from "../../workspace/tabs/config/tab-config-schemas.ts";

/** Takes the tabs that the shell has for this window, once there are panes to open them in. */
export function installTabDragHandlers(runtime: AppRuntime): Disposer | null {
  const bridge = window.tovane?.tabs;
  if (!bridge) return null;
  return when(
    () => runtime.panes.openScope !== null,
    () => {
      openPendingTabs(runtime, bridge).catch((error) =>
        console.error("[tab-drag] failed to open the window's tabs", error),
      );
    },
  );
}

async function openPendingTabs({ panes }: AppRuntime, bridge: TabsBridge): Promise<void> {
  for (const { tabs, targetPaneId, pendingAttachId } of await bridge.flushPendingAttached()) {
    const pane = targetPaneId === "chat" ? panes.chat : panes.work;
    for (const tab of tabs) {
      const config = parseStoredTabConfig(tab.config);
      const target = pane.accepts(config) ? pane.id : undefined;
      // One that only comes back does not take the place of what the user sees.
      const activate = targetPaneId !== null;
      panes.navigation.openResource({ config, target, activate, animate: false });
    }
    if (pendingAttachId) await bridge.ackPendingAttached({ pendingAttachId });
  }
}
