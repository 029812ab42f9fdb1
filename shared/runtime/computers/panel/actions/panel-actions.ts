/*
 * Builds the groups of actions that a computer panel offers and holds them as fields, so that
 * callers reach them as `panel.actions.setup` and the like. Every group gets the same runtime, and
 * those that need the panel get that as well.
 */
import type { AppRuntime } from "../../../app-runtime.ts";
import { BrowserActions } from "../../browsers/browser-actions.ts";
import type { ComputerPanel } from "../computer-panel.ts";
import { AppPreviewActions } from "./app-preview-actions.ts";
import { ComputerLifecycleActions } from "./computer-lifecycle-actions.ts";
import { FileTrackingActions } from "./file-tracking-actions.ts";
import { SessionActions } from "./session-actions.ts";
import { SetupActions } from "./setup-actions.ts";
import { UpdateActions } from "./update-actions.ts";

/** All that the user can have done with the computers of the open space, and with what runs there. */
export class PanelActions {
  readonly lifecycle: ComputerLifecycleActions;
  readonly setup: SetupActions;
  readonly updates: UpdateActions;
  readonly sessions: SessionActions;
  readonly fileTracking: FileTrackingActions;
  readonly previews: AppPreviewActions;
  readonly browsers: BrowserActions;

  constructor(runtime: AppRuntime, panel: ComputerPanel) {
    // After a repair this one starts an installation through `panel.actions.setup`, which is
    // assigned only on the next line. That works because it looks the field up when it needs it,
    // not while it is being constructed.
    this.lifecycle = new ComputerLifecycleActions(runtime, panel);
    this.setup = new SetupActions(runtime, panel);
    this.updates = new UpdateActions(runtime, panel);
    this.sessions = new SessionActions(runtime);
    this.fileTracking = new FileTrackingActions(runtime, panel);
    this.previews = new AppPreviewActions(runtime);
    this.browsers = new BrowserActions(runtime, panel);
  }
}
