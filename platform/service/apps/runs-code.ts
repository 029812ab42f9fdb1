import type { RowWrite } from "../sync/synced-rows.ts";

/**
 * They say into which folder of a computer files are written, where programs run what lies in some, and from which
 * repository. The next start of the service may fetch that, and the app of somebody else is for its own user alone.
 */
const placeColumns = ["checkout_computer_id", "checkout_path", "repo_url"];

/** They say what runs when somebody tries an app. */
const sourceColumns = [...placeColumns, "app_config", "type"];

/** Whether a change of a row has code of members run on a computer, now or later. */
export function runsCode({ table, before, after }: RowWrite): boolean {
  if (table === "app_runtimes") {
    return after?.desired_state === "running" && before?.desired_state !== "running";
  }
  if (table !== "drive_items" || !after) return false;
  // As anything else, an app would let them write into it.
  const isApp = [before?.type, after.type].includes("app");
  const columns = isApp ? sourceColumns : placeColumns;
  return columns.some((column) => (before?.[column] ?? null) !== (after[column] ?? null));
}
