import { t } from "@lingui/core/macro";
import { when } from "mobx";
import { textOf } from "../../../../json.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { FileContent } from "../file-content.ts";
import type { FileHost } from "./file-errors.ts";

/** A computer of the cloud is up within seconds. */
const patienceMs = 60_000;

/** Has the computer woken on which a file lies, or waits for whoever does that. Answers whether it is up since then. */
export async function wakeComputerOf(
  content: FileContent,
  runtime: AppRuntime,
  signal: AbortSignal,
): Promise<boolean> {
  const { computerSettings } = runtime;
  const computerId = await computerOf(content, runtime);
  if (!computerId || signal.aborted) return false;
  const state = () => computerSettings.displayState(computerId);
  if (state() === "online") return false;

  const stopTelling = when(
    () => state() === "waking",
    () => signal.aborted || content.setStatusDetail(t`Waking computer...`),
  );
  await computerSettings.wakeIfAsleep(computerId);
  await when(() => state() !== "waking", { timeout: patienceMs, signal }).catch(() => {});
  stopTelling();
  return state() === "online";
}

async function computerOf(content: FileContent, runtime: AppRuntime): Promise<string | null> {
  await Promise.all([runtime.drive.data.whenRead(), runtime.computerSettings.whenRead()]);
  return knownComputerOf(content, runtime);
}

export function hostOf(content: FileContent, runtime: AppRuntime): FileHost {
  const computerId = knownComputerOf(content, runtime);
  if (!computerId) return "service";
  return runtime.computerSettings.canWake(computerId) ? "cloud" : "device";
}

/** Null for a file that the service has, and before the rows are read. */
export function knownComputerOf(
  { computerId, containerId }: FileContent,
  { drive }: AppRuntime,
): string | null {
  const container = drive.data.activeRawRows.find(({ id }) => id === containerId);
  const known = computerId ?? textOf(container?.checkout_computer_id);
  return known || textOf(container?.computer_id) || null;
}
