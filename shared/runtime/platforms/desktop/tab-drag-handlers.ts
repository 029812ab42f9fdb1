import { when } from "mobx";
import type { TabsBridge } from "../../../types/tab-drag.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { type Disposer, Disposers } from "../../ground/stores/disposers.ts";
import { TabTravel } from "../../workspace/windows/tab-travel.ts";

/** Has the panes follow what the shell tells of dragged tabs, and takes those that a new window was opened for. */
export function installTabDragHandlers(runtime: AppRuntime): Disposer | null {
  const bridge = window.tovane?.tabs;
  if (!bridge) return null;
  const travel = new TabTravel(runtime);
  const hasPanes = () => runtime.panes.openScope !== null;
  const disposers = new Disposers();
  disposers.add(
    bridge.onGenericDetached(({ tabs }) => travel.depart(tabs)),
    bridge.onGenericAttached((payload) => void when(hasPanes, () => travel.arrive(payload))),
    bridge.onTearOffEnded(() => travel.end()),
    when(hasPanes, () => {
      takePendingTabs(bridge, travel).catch((error) =>
        console.error("[tab-drag] failed to open the window's tabs", error),
      );
    }),
  );
  return () => disposers.dispose();
}

async function takePendingTabs(bridge: TabsBridge, travel: TabTravel): Promise<void> {
  for (const payload of await bridge.flushPendingAttached()) {
    travel.arrive(payload);
    const { pendingAttachId } = payload;
    if (pendingAttachId) await bridge.ackPendingAttached({ pendingAttachId });
  }
}
