import { attempt } from "#shared/attempt.ts";
import type { Clock } from "../clock.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

export interface SuspensionRequest {
  source: string;
  suspended?: boolean;
  muteAudio?: boolean;
}

type Apply = (source: string, suspended: boolean, details: { muteAudio: boolean }) => void;

/** Carries out what pages ask of their native views, for every family of views alike. */
export class ViewSuspensions {
  private readonly restoringFocus = new WeakSet<ShellWindow>();

  constructor(private readonly clock: Clock) {}

  handleSetActiveViewSuspended(window: ShellWindow, request: SuspensionRequest, apply: Apply) {
    const { source, suspended, muteAudio } = request;
    apply(source, Boolean(suspended), { muteAudio: muteAudio !== false });
    if (source === "sidebar-peek" && !suspended) this.restoreFocus(window);
  }

  /** Each family is released by a message of its own; the keyboard moves once, after the last. */
  private restoreFocus(window: ShellWindow) {
    if (this.restoringFocus.has(window)) return;
    this.restoringFocus.add(window);
    this.clock.after(0, () => {
      this.restoringFocus.delete(window);
      attempt(() => window.focusReconciler.reapply("sidebar-peek-release", { force: true }));
    });
  }
}
