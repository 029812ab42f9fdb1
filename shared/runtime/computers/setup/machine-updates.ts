import { type ComputerCapabilities, hasDeviceMethod } from "../computer-capabilities.ts";

interface ComputerOfKind {
  type: string | null;
}

/** A cloud computer or a device, as opposed to a browser that runs somewhere. */
export function isMachineComputer({ type }: ComputerOfKind): boolean {
  return type === "device" || type === "vorn-sandbox";
}

/** Whether its programs can be brought up to date from here. */
export function supportsComputerUpdates(
  { type }: ComputerOfKind,
  capabilities: ComputerCapabilities | null,
): boolean {
  if (type === "vorn-sandbox") return true;
  const isServedByDaemon = capabilities?.deviceMethods?.runtime === "daemon";
  return isServedByDaemon && hasDeviceMethod(capabilities, "daemon.updateApply");
}

export function canCheckComputerUpdates(
  { type }: ComputerOfKind,
  capabilities: ComputerCapabilities | null,
): boolean {
  return type === "vorn-sandbox" || hasDeviceMethod(capabilities, "daemon.updateCheck");
}
