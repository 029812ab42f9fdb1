import { t } from "@lingui/core/macro";
import { reaction } from "mobx";
import { toError } from "../../../to-error.ts";
import type { TerminalSessionSpec } from "../../../types/terminal.ts";
import type { DesktopComputer } from "../device/desktop-computer.ts";
import type { ShellLink, ShellListener, ShellPlace } from "./shell-link.ts";

/** The device's program hears what was drawn only now and then. */
const drawnStep = 25_000;

/**
 * Reaches a shell of this device, also without the service. When the device's program has ended, and the shell with it,
 * the next program gets a new one.
 */
export function openDeviceShell(
  computer: DesktopComputer,
  { id, cwd, shell }: TerminalSessionSpec,
  place: ShellPlace,
  listener: ShellListener,
): ShellLink {
  const { terminal } = computer;
  /** Until then all that is told of the shell comes with the screen. */
  let isShown = false;
  let attempts = 0;
  let drawnAt = 0;
  /** What was typed while the program could not be reached. It is for the shell that was there then. */
  let waiting = "";
  /** When that one began; null before the first. */
  let shellsStart: number | null | undefined = null;

  const adapt = () => {
    if (place.view) void terminal.resize(id, place.view).catch(() => {});
  };
  const input = (data: string) => void terminal.write(id, data).catch(() => {});
  const noteDrawn = (at: number) => {
    if (at > drawnAt && at < drawnAt + drawnStep) return;
    drawnAt = at;
    void terminal.noteDrawn(id, at).catch(() => {});
  };
  const start = async () => {
    const attempt = attempts;
    listener.onPhase("starting_terminal");
    adapt();
    const options = { id, cwd: cwd || undefined, name: shell, shell };
    const opened = await terminal.create(options).catch((error) => {
      const { message } = toError(error);
      return { success: false, error: message, createdAt: undefined, data: undefined };
    });
    if (attempt !== attempts) return;
    if (!opened.success) return listener.onError(opened.error ?? t`unknown error`);
    if (opened.data) listener.onReplay(opened.data);
    else adapt();
    listener.onPhase("connected");
    isShown = true;
    // Another window may have had the next one started.
    const isSame = shellsStart === null || shellsStart === opened.createdAt;
    if (waiting && isSame) input(waiting);
    waiting = "";
    shellsStart = opened.createdAt;
  };

  const stops = [
    terminal.onData(({ type, sessionId, data, at }) => {
      if (sessionId !== id || !isShown) return;
      if (type === "terminal.replay") listener.onReplay([data], () => noteDrawn(at));
      else listener.onOutput(data, () => noteDrawn(at));
    }),
    terminal.onExit((sessionId, exitCode) => {
      if (sessionId === id) listener.onExit(exitCode);
    }),
    reaction(
      () => computer.localControlAvailable,
      (isAvailable) => {
        isShown = false;
        attempts++;
        if (isAvailable) void start();
      },
      { fireImmediately: true },
    ),
  ];
  return {
    input(data) {
      if (isShown) input(data);
      else waiting += data;
    },
    adapt() {
      if (isShown) adapt();
    },
    kill: () => void terminal.close(id).catch(() => {}),
    close() {
      attempts++;
      for (const stop of stops) stop();
    },
  };
}
