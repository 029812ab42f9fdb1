import type { AppMethods } from "#shared/types/app-preview.ts";
import type { ComputerLine } from "../../computers/computer-line.ts";

/** Its computer answers after 20 s at the latest, and late when it is busy. Whoever hears nothing calls once more. */
const timeoutMs = 60_000;

/** False while too many runs wait already. */
export type CallOutcome = AppMethods["apps.run"]["result"];

/** Has a process run for whoever calls its webhook. */
export function callProcess(
  line: ComputerLine,
  componentId: string,
  input: string,
): Promise<CallOutcome> {
  return line.call("apps.run", { componentId, input }, { timeoutMs });
}
