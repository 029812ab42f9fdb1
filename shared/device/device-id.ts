import { execSync } from "node:child_process";
import { createHash, randomUUID } from "node:crypto";
import { chmodSync, mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { attempt } from "../attempt.ts";
import { replaceFile } from "./flushed-files.ts";

/** Where a machine tells who it is. */
export interface HardwareSources {
  readFile(path: string): string;
  runCommand(command: string): string;
}

const system: HardwareSources = {
  readFile: (path) => readFileSync(path, "utf8"),
  runCommand: (command) => execSync(command, { encoding: "utf8", stdio: "pipe" }),
};

const ownerOnly = 0o600;

export function deviceIdFile(home: string): string {
  if (!home) throw new Error("deviceIdFile requires home");
  return join(home, ".device-id");
}

/** Made once, from the hardware's id where there is one, so that it outlasts the loss of its file. */
export function getOrCreateStableDeviceId({
  home,
  platform = process.platform,
  ...sources
}: { home: string; platform?: string } & Partial<HardwareSources>): string {
  if (!home) throw new Error("getOrCreateStableDeviceId requires home");
  const file = deviceIdFile(home);
  const stored = readStoredId(file);
  if (stored) return stored;

  const id = hashHardwareId(readHardwareId(platform, { ...system, ...sources }) ?? randomUUID());
  mkdirSync(home, { recursive: true });
  replaceFile(file, id, { mode: ownerOnly });
  attempt(() => chmodSync(file, ownerOnly));
  return id;
}

export function hashHardwareId(text: string): string {
  return createHash("sha256").update(text).digest("hex").slice(0, 16);
}

export function readHardwareId(platform: string, sources = system): string | null {
  return attempt(() => askHardware(platform, sources))?.trim() || null;
}

function askHardware(platform: string, { readFile, runCommand }: HardwareSources) {
  switch (platform) {
    case "darwin": {
      const answer = runCommand("ioreg -rd1 -c IOPlatformExpertDevice");
      return /"IOPlatformUUID"\s*=\s*"([^"]+)"/.exec(answer)?.[1];
    }
    case "linux":
      return readFile("/etc/machine-id");
    case "win32": {
      const key = "HKLM\\SOFTWARE\\Microsoft\\Cryptography";
      return /MachineGuid\s+REG_SZ\s+(.+)/.exec(
        runCommand(`reg query "${key}" /v MachineGuid`),
      )?.[1];
    }
    default:
      return undefined;
  }
}

function readStoredId(file: string): string {
  try {
    return readFileSync(file, "utf8").trim();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return "";
    throw error;
  }
}
