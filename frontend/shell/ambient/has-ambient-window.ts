import type { ShellEnvironment } from "../start/environment.ts";

/** Whether the build gives the voice assistant a window of its own, and a user is there to see it. */
export function hasAmbientWindow({ isE2E, isHeadless, isComputerMode }: ShellEnvironment): boolean {
  const isBuiltIn = Boolean(import.meta.env.AMBIENT_OVERLAY_ENABLED);
  return isBuiltIn && !isE2E && !isHeadless && !isComputerMode;
}
