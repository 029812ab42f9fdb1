import { readFileSync, readlinkSync, rmSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import { hashHardwareId, readHardwareId } from "#shared/device/device-id.ts";
import { replaceFile } from "#shared/device/flushed-files.ts";
import { attemptRead } from "./processes.ts";
import { isAlive } from "./single-instance.ts";

const noteIn = (userData: string) => join(userData, "chromium-machine");

/**
 * The lock of a Chromium that was killed names its host, and many machines get another name from each network. So it would
 * pass for the lock of another machine, which Chromium never removes.
 */
export async function removeLeftLock(userData: string, folder: string): Promise<void> {
  const lock = join(folder, "SingletonLock");
  const [, host, pid] = /^(.+)-(\d+)$/.exec(linkAt(lock)) ?? [];
  if (!host || host === hostname()) return;
  // Folders can lie on a disk that several machines share.
  const noted = attemptRead(() => readFileSync(noteIn(userData), "utf8"));
  if (!noted || noted !== thisMachine()) return;
  const command = attemptRead(() => readFileSync(`/proc/${pid}/cmdline`, "utf8"));
  if (command?.includes(folder)) return;
  const socket = linkAt(join(folder, "SingletonSocket"));
  if (socket && (await isAlive(socket))) return;
  rmSync(lock, { force: true });
}

/** From now on the lock is one of this machine. */
export function noteMachine(userData: string) {
  const machine = thisMachine();
  const noted = attemptRead(() => readFileSync(noteIn(userData), "utf8"));
  if (!machine || machine === noted) return;
  try {
    replaceFile(noteIn(userData), machine);
  } catch {
    // The disk may be full, and the program starts all the same.
  }
}

function thisMachine(): string | null {
  const id = readHardwareId(process.platform);
  return id && hashHardwareId(id);
}

function linkAt(path: string): string {
  return attemptRead(() => readlinkSync(path)) ?? "";
}
