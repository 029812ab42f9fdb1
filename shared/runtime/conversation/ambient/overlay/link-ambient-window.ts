import { autorun, reaction } from "mobx";
import type { AmbientBridge } from "../../../../types/ambient.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { type Disposer, Disposers } from "../../../ground/stores/disposers.ts";
import type { AmbientOverlayStore } from "./ambient-overlay-store.ts";

/** Between two messages of a kind. */
const pauseMs = 100;

/** Keeps the assistant's window up to date, and does what the user asks for there. */
export function linkAmbientWindow(
  { audio }: Pick<AppRuntime, "audio">,
  assistant: AmbientOverlayStore,
  bridge: AmbientBridge,
): Disposer {
  const disposers = new Disposers();
  disposers.add(
    atIntervals(() => bridge.pushSnapshot(assistant.snapshot)),
    atIntervals(() => {
      if (assistant.mode === "listen") bridge.pushLive({ levels: [...audio.levels] });
    }),
    bridge.onAction((action) => void assistant.handleAction(action)),
    bridge.onVoiceKey?.(({ type }) => {
      if (type !== "esc") assistant.handleVoiceKey(type);
      else if (assistant.mode !== "idle") assistant.dismiss();
    }),
    reaction(
      () => assistant.mode === "listen",
      (isListening) => bridge.setRecording?.(isListening),
      { fireImmediately: true },
    ),
    reaction(
      () => assistant.mode !== "idle",
      (isOpen) => bridge.setOpen?.(isOpen),
      { fireImmediately: true },
    ),
  );
  return () => disposers.dispose();
}

/** Runs at once after a rest. What changes during the pause is sent together at its end. */
function atIntervals(send: () => void): Disposer {
  let sentAt = Number.NEGATIVE_INFINITY;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const stop = autorun(
    () => {
      sentAt = performance.now();
      send();
    },
    {
      scheduler(run) {
        const waitMs = sentAt + pauseMs - performance.now();
        if (waitMs <= 0) run();
        else timer = setTimeout(run, waitMs);
      },
    },
  );
  return () => {
    clearTimeout(timer);
    stop();
  };
}
