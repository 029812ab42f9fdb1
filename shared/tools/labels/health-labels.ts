/*
 * Words the labels for health calls and tells which actions change data. The keys of the label
 * table also define the HealthAction type, which the list of writing actions is checked against.
 */
import { msg, t } from "@lingui/core/macro";
import { byAction, otherAction } from "./label-table.ts";

/**
 * Left without a type annotation, since Record<string, Label> would widen HealthAction to any
 * string.
 */
const healthActionLabels = {
  capabilities: msg`Health capabilities`,
  read_samples: msg`Read health samples`,
  read_aggregated: msg`Read health aggregates`,
  read_workouts: msg`Read workouts`,
  read_sleep_sessions: msg`Read sleep sessions`,
  read_characteristics: msg`Read health profile`,
  read_record: msg`Read health record`,
  read_changes: msg`Read health changes`,
  write_samples: msg`Write health samples`,
  write_workout: msg`Write workout`,
  update_records: msg`Update health records`,
  delete_records: msg`Delete health records`,
  authorization_status: msg`Health authorization status`,
  request_authorization: msg`Request health authorization`,
};

export type HealthAction = keyof typeof healthActionLabels;

/**
 * A new action that changes data must be added here as well, or isHealthWriteAction will say false
 * for it.
 */
const writeActions: readonly HealthAction[] = [
  "write_samples",
  "write_workout",
  "update_records",
  "delete_records",
];

/**
 * The cast only satisfies the type of includes. Any value may come in, and a missing or unknown
 * action gives false.
 */
export function isHealthWriteAction(action: unknown): boolean {
  return writeActions.includes(action as HealthAction);
}

export const healthActionLabel = byAction(
  healthActionLabels,
  otherAction((action) => t`Health: ${action}`),
);
