import type { ComputerMetadata } from "../../../types/computer-line.ts";
import type {} from "../../../types/shell-bridge.ts";
import type { DeviceComputerRow } from "../computer-store.ts";

const config = JSON.stringify({
  canRunProcesses: true,
  canHostRepos: true,
  canHostAppWorkspace: true,
  git: { clone: true },
  lifecycle: { canWake: false, canStop: false },
  terminals: { show: true, canCreate: true },
  browsers: { show: true, canConnect: true },
  snapshots: { show: false, canEnable: false },
  workspacePath: { show: true, canEdit: true },
});

/** The row of this device until the service's own has come. */
export function describeDevice(
  id: string,
  { computerLabel, workspacePath }: ComputerMetadata,
  isOnline: boolean,
): DeviceComputerRow {
  return {
    id,
    label: computerLabel,
    type: "device",
    platform: window.tovane?.platform ?? "darwin",
    config,
    workspace_path: workspacePath || null,
    connection_state: isOnline ? "online" : "offline",
    lifecycle_operation: "idle",
    lifecycle_operation_error: null,
  };
}
