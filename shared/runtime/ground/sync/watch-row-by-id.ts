import { syncDefinitionById } from "../../../sync/definitions.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { SyncWatchHandle, SyncWatchOptions } from "./sync-watch-options.ts";

/** The definitions that bring one row of a table onto the device. */
const OPEN_BY_ID = {
  drive_items: { definitionId: "driveItemById", idParam: "id" },
  threads: { definitionId: "threadMeta", idParam: "thread_id" },
};

/** Has the service send one row, and follows it in the local tables. */
export function watchRowById(
  runtime: Pick<AppRuntime, "sync">,
  table: keyof typeof OPEN_BY_ID,
  id: string,
  options: Omit<SyncWatchOptions, "params">,
): SyncWatchHandle {
  if (!id) throw new Error(`Cannot watch ${table} by id: id is empty`);
  const { definitionId, idParam } = OPEN_BY_ID[table];
  const local = () => {
    const query = syncDefinitionById(definitionId)?.localQuery?.(id);
    if (query) return query;
    throw new Error(`OPEN_BY_ID table "${table}" stream "${definitionId}" is missing localQuery.`);
  };
  const params = () => ({ [idParam]: id });
  return runtime.sync.watch(definitionId, { intent: "foreground", local, ...options, params });
}
