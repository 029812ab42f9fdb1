import { action, when } from "mobx";
import type { TabAttachPayload } from "../../../types/tab-drag.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { type Disposer, Disposers } from "../../ground/stores/disposers.ts";
import type { ChatPane } from "../../workspace/panes/chat-pane.ts";
import { goOnIn } from "../../workspace/panes/writing-on.ts";
import { TabTravel } from "../../workspace/windows/tab-travel.ts";

/** Has the panes follow what the shell tells of dragged tabs, and takes those that a new window was opened for. */
export function installTabDragHandlers(runtime: AppRuntime): Disposer | null {
  const bridge = window.tovane?.tabs;
  if (!bridge) return null;
  const travel = new TabTravel(runtime);
  const arrive = (payload: TabAttachPayload) => {
    travel.arrive(payload);
    const { activeTab } = runtime.panes.work;
    if (payload.targetPaneId !== null && activeTab) goOnIn(activeTab, runtime);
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
    bridge.onTearOffEnded(() => {
      const haveGone = runtime.panes.work.tabs.awayTabs.length > 0;
      travel.end();
      const { borrowedKeyboard } = runtime.shortcut;
      // Without the keyboard it would not hear of the end.
      if (haveGone && document.hasFocus()) awaitLeave(runtime.panes.chat);
      // They have come back, and with them what was typed since.
      else if (!haveGone && !borrowedKeyboard.awaitsPage) borrowedKeyboard.noteChoice(false);
    }),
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

/** A new window is late to take the keyboard. What is typed until then is for the tabs there, and for no message. */
function awaitLeave(chat: ChatPane) {
  chat.waitsForPress = true;
  const listening = new AbortController();
  const end = () => {
    chat.waitsForPress = false;
    listening.abort();
  };
  window.addEventListener("blur", end, { signal: listening.signal });
  window.addEventListener("pointerdown", end, { signal: listening.signal, capture: true });
}
