/*
 * Words a row's schedule: a one-off by its moment, which needs no time zone beside it, and a cron
 * expression by its description.
 */
import { t } from "@lingui/core/macro";
import { formatDayTimeLabel } from "../../../locale/twelve-hour-texts.ts";
import { describeCronSchedule } from "./cron-schedule.ts";
import type { AutomationRow } from "./listed-automation.ts";
import { withTimezone } from "./timezones.ts";

/** When an automation runs, in words. */
export function scheduleLabel(row: Partial<AutomationRow>): string {
  const { run_at, schedule, schedule_kind, schedule_timezone } = row;
  // A one-off without a moment still gets a label.
  if (schedule_kind === "once") return run_at ? formatDayTimeLabel(run_at) : t`One-off`;
  return withTimezone(describeCronSchedule(schedule ?? ""), schedule_timezone);
}
