/*
 * Ties three developer aids to the life of a mounted thread pane: the stream overlay, the dev
 * tools panel and the debug object on the window. Each has its own effect, whose cleanup undoes
 * exactly what it set up, so a change of thread, tab or visibility swaps one aid without
 * disturbing the others.
 */
import { autorun } from "mobx";
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { APP_ENV } from "#shared/build-settings/build-settings.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import { installDebugObject } from "./debug-object.ts";
import { StreamDebugOverlay } from "./stream-debug-overlay.tsx";
import { threadDevPanel } from "./thread-dev-panel.ts";

/** What a thread offers to developers and to automated drivers. The pane works without it. */
export const DeveloperAids = observer(function DeveloperAids({ thread }: { thread: Thread }) {
  const { display, isShown, tabId } = thread;

  useEffect(() => {
    const follow = (event: Event) =>
      display.setDebugVisible(Boolean((event as CustomEvent).detail));
    // Takes the stored choice at mount; later changes arrive through the event, whose detail is
    // turned into a boolean.
    display.setDebugVisible(localStorage.getItem("debug-stream") === "1");
    window.addEventListener("debug-stream-toggle", follow);
    return () => window.removeEventListener("debug-stream-toggle", follow);
  }, [display]);

  useEffect(() => {
    if (APP_ENV !== "local" || tabId === null) return;
    const { devTools } = thread.runtime;
    // Building the panel inside autorun tracks the observables it reads, so flipping a demo switch
    // registers a fresh panel with the new active states.
    const stop = autorun(() => devTools.register(tabId, thread, threadDevPanel(thread)));
    return () => {
      stop();
      devTools.unregister(tabId, thread);
    };
  }, [thread, tabId]);

  useEffect(() => (isShown ? installDebugObject(thread) : undefined), [thread, isShown]);

  return display.debugVisible && <StreamDebugOverlay thread={thread} />;
});
