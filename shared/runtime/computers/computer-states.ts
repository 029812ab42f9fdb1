/** What the service does with a computer now, or has done with it last. */
const operations = ["unlinked", "waking", "stopping", "repairing", "updating", "stopped"] as const;

export type ComputerDisplayState = (typeof operations)[number] | "online" | "offline";

/** How a computer stands, in one word. What is done with it says more than whether it is connected. */
export function displayStateOf(
  operation: unknown,
  connection: unknown,
  isUpdating: boolean,
): ComputerDisplayState {
  const running = operations.find((one) => one === operation);
  if (running) return running;
  if (connection !== "online") return "offline";
  return isUpdating ? "updating" : "online";
}

/** Whether the service can start a computer of this kind. The program there does not know. */
export function canWakeComputer(kind: string | null | undefined): boolean {
  return lifecycleCapabilitiesFor(kind).canWake;
}

/** What the service does with computers of a kind, whatever their own record says. */
export function lifecycleCapabilitiesFor(kind: string | null | undefined) {
  const isCloud = kind === "vorn-sandbox";
  return { canWake: isCloud || kind === "kernel-computer", canStop: isCloud };
}
