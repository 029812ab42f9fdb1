import type { SqlRow } from "#shared/sync/engine.ts";
import type { AppProcessRun, AppRuntimeError } from "#shared/types/app-preview.ts";
import { notifyDevices } from "../../computers/notify-devices.ts";
import { ensureMainThread } from "../../conversation/rows/main-thread.ts";
import { previewOf } from "../../conversation/rows/previews.ts";
import { parseJson } from "../../parse-json.ts";
import type { ServiceParts } from "../../parts.ts";

/** A process that crashes again and again is told of once in this time. */
const quietMs = 86_400_000;

type Parts = Pick<
  ServiceParts,
  "appRuns" | "clock" | "connectedComputers" | "database" | "publishedApps" | "rows" | "spaces"
>;

/**
 * Tells who has published an app that a process of it fails: whoever calls that hears only that it has begun. The parts
 * are rows of `app_runtimes`, as they stood before.
 */
export class ProcessFailures {
  constructor(private readonly parts: Parts) {}

  noteRun(part: SqlRow, { exitCode, id, lines = [] }: AppProcessRun): void {
    // Members end the runs of an app that they pause.
    if (!exitCode || part.desired_state !== "running") return;
    if (this.parts.appRuns.hasFailedBefore(part, id)) return;
    this.tell(part, lines.map(({ message }) => message).join("\n"));
  }

  noteCrash(part: SqlRow, { crashed_at = 0, last_log_lines, message }: AppRuntimeError): void {
    const before = parseJson(String(part.error_detail ?? "null")) as AppRuntimeError | null;
    if (crashed_at - (before?.crashed_at ?? 0) < quietMs) return;
    this.tell(part, last_log_lines || message);
  }

  private tell({ component_name, drive_item_id, space_id }: SqlRow, log: string) {
    const { publishedApps, rows, spaces } = this.parts;
    const [itemId, spaceId] = [String(drive_item_id), String(space_id)];
    const job = rows.read("deploy_jobs", String(publishedApps.find(itemId)?.jobId));
    const userId = String(job?.requested_by);
    const assistant = spaces.assistantOf(spaceId);
    if (!assistant || !spaces.hasMember(spaceId, userId)) return;
    notifyDevices(this.parts, {
      userId,
      threadId: ensureMainThread(this.parts, { spaceId, userId }, assistant),
      title: String(rows.read("drive_items", itemId)?.name),
      body: previewOf(`${component_name} has failed: ${errorIn(log) ?? lastLineOf(log)}`),
    });
  }
}

/** Of which a program has died. Where it was thrown stands below, and often in the last lines. */
export function errorIn(log: string): string | undefined {
  return log.split("\n").findLast((line) => /^\w*(Error|Exception)\b.*:/.test(line));
}

function lastLineOf(log: string): string {
  return log.trim().split("\n").at(-1) || "It has said nothing.";
}
