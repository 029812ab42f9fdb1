import type { SqlRow } from "#shared/sync/engine.ts";

/** Whether a drive item is a connected account. Any other lies somewhere in the drive. */
export function isAccount({ type, path, app_id }: SqlRow): boolean {
  return type === "app" && path === "" && app_id !== null;
}
