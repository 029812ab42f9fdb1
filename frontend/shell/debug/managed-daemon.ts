/*
 * Removes a launch agent from macOS, provided the run is an E2E one and the owner's cleaned name
 * starts with "e2e-". The bootout goes by label and needs no file; the unload is given the plist's
 * path, so the file is deleted last.
 */
import { execFileSync } from "node:child_process";
import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { attempt } from "#shared/attempt.ts";
import type { Shell } from "../shell.ts";

/** Ends the daemon that an automated run has installed for itself. Nobody else would: macOS starts it with the machine. */
export function cleanupE2EManagedDaemon({ host, environment }: Shell) {
  const { platform, isE2E, variables, tovaneEnv } = environment;
  if (platform !== "darwin" || !isE2E) return;
  const owner = sanitizeManagedBy(variables.TOVANE_DAEMON_MANAGED_BY ?? "");
  if (!owner.startsWith("e2e-")) return;
  const label = `${daemonLaunchLabel(tovaneEnv)}.${owner}`;
  const userId = process.getuid?.();
  if (userId !== undefined) launchctl("bootout", `gui/${userId}/${label}`);
  const agent = join(host.app.getPath("home"), "Library", "LaunchAgents", `${label}.plist`);
  if (!existsSync(agent)) return;
  launchctl("unload", "-w", agent);
  attempt(() => rmSync(agent));
}

const launchctl = (...args: string[]) =>
  attempt(() => execFileSync("launchctl", args, { stdio: "ignore" }));

const daemonLaunchLabel = (env: string) =>
  env === "prod" ? "app.tovane.daemon" : `app.tovane.${env}-daemon`;

/**
 * Makes the name fit for a label and a file name: "E2E Run#7" becomes "e2e-run-7". A slash becomes
 * a hyphen too, so the plist's path stays in LaunchAgents.
 */
function sanitizeManagedBy(value: string): string {
  return value
    .toLowerCase()
    .replace(/[^a-z0-9.-]+/g, "-")
    .replace(/^[.-]+|[.-]+$/g, "")
    .slice(0, 60);
}
