/*
 * Types for both directions of an exchange: a flat record of values to show, and a union of
 * choices told apart by `type`. Nothing here runs. The import is type-only, so taking these shapes
 * from here doesn't load the registry.
 */
import type { DevToolsContextData } from "../runtime/control/dev-tools/dev-tools-registry.ts";

// What the developers' menu and its opener say to each other.

export type ComputerProbe =
  "reconnect" | "push-creds" | "exec-echo" | "list-root" | "list-terminals";

export interface DevBuildFields {
  title: string;
  showDesignSystem: boolean;
  version: string;
  mode: string;
  runtimeVersion: string;
  chromeVersion: string;
  streamDebug: boolean;
  promptLabel: string;
  showSpace: boolean;
  showComputer: boolean;
  computerStatus: string;
  consecutiveFailures: number;
  computerLog: string | null;
  currentSpaceName: string | null;
  currentSpaceId: string | null;
  sandboxSummary: string;
  spaceLoading: boolean;
  controlsLayout: string;
  /** What the tab that the user looks at offers. */
  context: DevToolsContextData | null;
  clearDataLabel: string;
}

/**
 * Checking `type` narrows to that member's own fields. The eight plain choices carry none, while
 * `computer-action` wraps a `ComputerProbe`, so a new probe is added there and not here.
 */
export type DevBuildAction =
  | {
      type:
        | "open-design-system"
        | "cycle-controls-layout"
        | "trigger-error"
        | "toggle-stream-debug"
        | "open-system-prompt"
        | "toggle-space"
        | "toggle-computer"
        | "clear-local-data";
    }
  | { type: "context-item"; sectionId: string; itemId: string }
  | { type: "mock-update-toast"; variant: "pre" | "post" }
  | { type: "test-toast"; variant: "actions" | "undo" | "error" }
  | { type: "computer-action"; action: ComputerProbe };
