import { t } from "@lingui/core/macro";
import { runtime } from "../../runtime.ts";

/** The form's code has not arrived. Whoever has a space can go on working there without a network. */
export function stayInSpace(): boolean {
  if (!runtime.space.hasSpaces) return false;
  runtime.wallpaperGate.clearForceCreateSpaceScreen();
  runtime.toast.error(t`Failed to create space`);
  return true;
}
