import type { Row } from "#shared/sync/schema.ts";
import type { AppRuntimeError } from "#shared/types/app-preview.ts";
import type { ServiceParts } from "../parts.ts";
import { findApp, type KnownApp } from "./known-app.ts";

/** So many apps are tried on one computer at once. */
const maxApps = 3;

/** Why an app can't start on its computer, given the rows of all parts that run anywhere; null when it can. */
export function startObstacle(
  parts: Pick<ServiceParts, "containers" | "rows">,
  { id, computerId, checkoutPath, folder }: KnownApp,
  active: Row<"app_runtimes">[],
): AppRuntimeError | null {
  if (!folder) {
    const message = "The files of this app are missing on the computer.";
    return { reason: "folder_missing", message, path: checkoutPath };
  }
  const running = active.filter((row) => row.computer_id === computerId);
  // The page stands for its app.
  running.sort((a, b) => Number(a.component_type === "ui") - Number(b.component_type === "ui"));
  const apps = new Map(running.map((row) => [String(row.drive_item_id), row]));
  if (apps.has(id) || apps.size < maxApps) return null;
  return {
    reason: "slots_full",
    message: `${maxApps} other apps run on this computer.`,
    max_slots: maxApps,
    running_apps: [...apps].map(([app_id, row]) => ({
      app_id,
      component_id: row.id,
      app_name: findApp(parts, app_id)?.name ?? "",
      started_at: Number(row.attempt_started_at),
    })),
  };
}
