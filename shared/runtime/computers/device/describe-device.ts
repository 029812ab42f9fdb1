import type { ComputerMetadata } from "../../../types/computer-line.ts";
import type {} from "../../../types/shell-bridge.ts";
import type { DeviceComputerRow } from "../computer-store.ts";
import { deriveComputerCapabilities } from "../derive-capabilities.ts";

const works = { available: true };
const features = { process: works, terminal: works, browser: works, fs: works };

/** The row of this device until the service's own has come. */
export function describeDevice(
  id: string,
  { computerLabel, workspacePath }: ComputerMetadata,
  isOnline: boolean,
): DeviceComputerRow {
  const platform = window.tovane?.platform ?? "darwin";
  return {
    id,
    label: computerLabel,
    type: "device",
    platform,
    config: JSON.stringify(deriveComputerCapabilities("device", platform, features)),
    workspace_path: workspacePath || null,
    connection_state: isOnline ? "online" : "offline",
    lifecycle_operation: "idle",
    lifecycle_operation_error: null,
  };
}
