import type { RowWrite } from "../sync/synced-rows.ts";

/** They say what runs when somebody tries an app. */
const sourceColumns = ["app_config", "checkout_computer_id", "checkout_path", "repo_url", "type"];

/** Whether a change of a row has code of members run on a computer, now or later. */
export function runsCode({ table, before, after }: RowWrite): boolean {
  if (table === "app_runtimes") {
    return after?.desired_state === "running" && before?.desired_state !== "running";
  }
  if (table !== "drive_items" || after?.type !== "app") return false;
  return sourceColumns.some((column) => (before?.[column] ?? null) !== (after[column] ?? null));
}
