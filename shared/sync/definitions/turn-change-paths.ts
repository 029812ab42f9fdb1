/*
 * Syncs the changed paths of one container across all threads, when a subscription names it,
 * whereas threadDetail carries the same table by turn page. Only the caller's own rows match.
 */
import { streamHeads } from "./heads.ts";
import { type SyncStreamSpec, syncSql, tablePolicy } from "./stream.ts";

export const turnChangePathDetail: SyncStreamSpec = {
  ...streamHeads.turnChangePathDetail,
  tablePolicies: [
    tablePolicy("turn_change_paths", "onDemand", "Path history syncs when a file is opened."),
  ],
  queries: [
    syncSql(`
      SELECT turn_change_paths.* FROM turn_change_paths
      WHERE turn_change_paths.user_id = auth.user_id()
        AND turn_change_paths.space_id IN user_spaces
        AND turn_change_paths.container_id = subscription.parameter('container_id')`),
  ],
};
