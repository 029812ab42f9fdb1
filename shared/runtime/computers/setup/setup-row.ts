import type { AppLifecycleAction } from "../panel/app-lifecycle.ts";
import type { UpdateOption } from "./version-rows.ts";

/** What a row of the setup offers. `frontend/src/components/tree/computer/setup-tree-section.tsx` does it. */
export type SetupAction =
  | "install-deps"
  | "provide-password"
  | "revoke-auto-login"
  | "open-workspace"
  | "change-workspace"
  | "check-update"
  | "enable-file-tracking"
  | "disable-file-tracking";

/** One thing that a computer needs, or has, for the agent to work on it. */
export interface SetupRow {
  id:
    | "desktop-setup"
    | "system-user"
    | "auth-status"
    | "workspace-path"
    | "app-version"
    | "daemon-version"
    | "file-tracking"
    | "app-lifecycle";
  label: string;
  detail: string | null;
  tooltip?: string;
  state: "default" | "active" | "warning" | "error" | "loading";
  action: SetupAction | null;
  /** The button of a "check-update". */
  updateOption?: UpdateOption;
  lifecycleAction?: AppLifecycleAction;
  children?: readonly SetupRow[];
}
