/*
 * Builds the reads for apps and what belongs to them: runtimes, process runs, deploy jobs and
 * domains. Nothing here writes. Most take the id of a drive item, which stands for the app in
 * these tables and may be lacking.
 */
import { type Maybe, noQuery, type Query, type Statement, sql, sqlIfGiven } from "./sql.ts";

export function selectApps(): Statement {
  return sql`SELECT * FROM apps`;
}

/** The runtimes that are to run, and do or are on their way. */
export function selectActiveAppRuntimes(spaceId: Maybe): Query {
  // Both states must fit: a runtime that is 'starting' is listed while it is desired to be
  // 'running', and drops out once that changes. The join supplies the app's name and leaves out
  // runtimes whose drive item is deleted or gone.
  return sqlIfGiven`
    SELECT ar.id, ar.drive_item_id, di.name AS app_name, ar.component_name, ar.component_type,
      ar.mode, ar.computer_id, ar.desired_state, ar.observed_state, ar.updated_at
    FROM app_runtimes ar JOIN drive_items di ON di.id = ar.drive_item_id
    WHERE ar.space_id = ${spaceId} AND ar.desired_state = 'running'
      AND ar.observed_state IN ('running', 'starting', 'installing') AND di.deleted_at IS NULL`;
}

/**
 * Lists the runtimes of one app in whatever state they are, unlike selectActiveAppRuntimes.
 */
export function selectAppRuntimes(driveItemId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, drive_item_id, component_name, component_type, mode, space_id, computer_id,
      fly_app_name, desired_state, observed_state, observed_at, daemon_generation,
      slot_loopback_ip, slot_proxy_port, slot_app_port, slot_dev_pid, error_detail, commit_hash,
      attempt_started_at, last_accessed_at, idle_stop_after_ms, idle_stopped_at, idle_stop_reason,
      created_at, updated_at
    FROM app_runtimes WHERE drive_item_id = ${driveItemId}`;
}

/** Other rows, or another status in one, say that there is news of the runs that a process has. */
export function selectNewestProcessRuns(driveItemId: Maybe, processName: string): Query {
  // A process has no key of its own here, so its runs are found through the runtimes of that
  // component. A new status shows only while the run is among the ten started last.
  return sqlIfGiven`
    SELECT id, status FROM process_runs WHERE fly_machine_id IN
      (SELECT id FROM app_runtimes
       WHERE drive_item_id = ${driveItemId} AND component_name = ${processName})
    ORDER BY started_at DESC LIMIT 10`;
}

export function selectDeployJobs(driveItemId: Maybe, limit: number): Query {
  // This comes before the check of the limit, so a wrong limit throws only when there is an id.
  if (!driveItemId) return noQuery;
  // Turns away 0, 1.5 and NaN, and also negative numbers, which SQLite would take as no limit at
  // all.
  if (!Number.isInteger(limit) || limit < 1) {
    throw new Error("Deploy job limit must be a positive integer");
  }
  return sql`
    SELECT * FROM deploy_jobs WHERE drive_item_id = ${driveItemId}
    ORDER BY created_at DESC LIMIT ${limit}`;
}

export function selectDeployJob(id: string): Statement {
  return sql`SELECT status FROM deploy_jobs WHERE id = ${id}`;
}

export function selectAppDomain(driveItemId: Maybe): Query {
  return sqlIfGiven`SELECT * FROM app_domains WHERE drive_item_id = ${driveItemId} LIMIT 1`;
}
