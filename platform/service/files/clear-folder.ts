import { rm } from "node:fs/promises";
import { graceMs } from "#shared/device/process-guard.ts";

/** Removes a folder in which programs may be ending: these can write until their time is over. */
export async function clearFolder(folder: string): Promise<void> {
  const clear = () => rm(folder, { recursive: true, force: true, maxRetries: 10 });
  await clear();
  setTimeout(() => void clear().catch(() => {}), 2 * graceMs).unref();
}
