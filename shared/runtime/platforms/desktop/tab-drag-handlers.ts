import { action, when } from "mobx";
import type { TabAttachPayload } from "../../../types/tab-drag.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { type Disposer, Disposers } from "../../ground/stores/disposers.ts";
import { TabTravel } from "../../workspace/windows/tab-travel.ts";

/** Has the panes follow what the shell tells of dragged tabs, and takes those that a new window was opened for. */
export function installTabDragHandlers(runtime: AppRuntime): Disposer | null {
  const bridge = window.tovane?.tabs;
  if (!bridge) return null;
  const travel = new TabTravel(runtime);
  const arrive = (payload: TabAttachPayload) => {
    travel.arrive(payload);
    const { pendingAttachId } = payload;
    if (pendingAttachId) void bridge.ackPendingAttached({ pendingAttachId });
  };
  const noteHover = action((isOver: boolean) => {
    runtime.panes.isDraggedOver = isOver;
  });
  const disposers = new Disposers();
  disposers.add(
    bridge.onDragHover(() => noteHover(true)),
    bridge.onDragLeave(() => noteHover(false)),
    bridge.onGenericDetached(({ tabs }) => travel.depart(tabs)),
    bridge.onTearOffEnded(() => travel.end()),
    when(
      () => runtime.panes.openScope !== null,
      () => {
        // The shell tells of others only once it was asked for these.
        disposers.add(bridge.onGenericAttached(arrive));
        bridge.flushPendingAttached().then(
          (offered) => offered.forEach(arrive),
          (error) => console.error("[tab-drag] failed to open the window's tabs", error),
        );
      },
    ),
  );
  return () => disposers.dispose();
}
