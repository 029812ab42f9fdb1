/*
 * Makes a card for each production process whose newest error detail can be read as a record, and
 * none for other rows. The newest observed state then decides between a crash that lasts, in red,
 * and one the process has come back from, in orange.
 */
import { t } from "@lingui/core/macro";
import { textOf } from "../../../../json.ts";
import { formatExactMoment } from "../../../../locale/date-texts.ts";
import type { OpenApp } from "../open-app.ts";
import { joinDetails } from "../releases/deploy-job.ts";
import type { StatusTone } from "../releases/status-tone.ts";
import { runtimeErrorRecord } from "../runtime-error.ts";

const shownLines = 8;

export interface CrashCard {
  /** Of the row whose log tells more. */
  id: string;
  title: string;
  detail: string;
  lastLines: string;
  tone: StatusTone;
  isRunning: boolean;
}

/** The processes of the live version that have ended by themselves. They start again, but later each time. */
export function crashCardsOf({ data }: OpenApp): CrashCard[] {
  // An empty list drops the row, and a single card is taken as it is.
  return data.runtimeRows.flatMap((row) => {
    if (row.mode !== "production" || row.component_type !== "process") return [];
    const error = runtimeErrorRecord(data.newest(row, "error_detail"));
    if (!error) return [];
    const name = textOf(row.component_name) ?? "";
    const isRunning = data.newest(row, "observed_state") === "running";
    // A missing time becomes NaN or 0. Both count as false, so the detail then goes without a
    // time.
    const crashedAt = Number(error.crashed_at);
    const time = crashedAt ? formatExactMoment(crashedAt) : null;
    return {
      id: row.id,
      title: isRunning ? t`${name} was started again` : t`${name} has crashed`,
      detail: joinDetails(time, textOf(error.message) ?? null),
      lastLines: lastLinesOf(textOf(error.last_log_lines) ?? ""),
      tone: isRunning ? "orange" : "red",
      isRunning,
    };
  });
}

function lastLinesOf(log: string): string {
  // Trimmed first, so that line breaks at the end don't use up the eight lines. A log of ten lines
  // keeps the third to the tenth.
  return log.trim().split("\n").slice(-shownLines).join("\n");
}
