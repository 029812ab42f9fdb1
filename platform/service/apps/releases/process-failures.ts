import type { SqlRow } from "#shared/sync/engine.ts";
import type { AppProcessRun, AppRuntimeError } from "#shared/types/app-preview.ts";
import { notifyDevices } from "../../computers/notify-devices.ts";
import { ensureMainThread } from "../../conversation/rows/main-thread.ts";
import { previewOf } from "../../conversation/rows/previews.ts";
import { parseJson } from "../../parse-json.ts";
import type { ServiceParts } from "../../parts.ts";

/** A process that crashes again and again is told of once in this time, and one that fails when it is called. */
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
  /** When a failed call was told of last, by part. */
  private readonly toldOfCalls = new Map<string, number>();

  constructor(private readonly parts: Parts) {}

  noteRun(part: SqlRow, { exitCode, id, lines = [], triggeredBy }: AppProcessRun): void {
    // Members end the runs of an app that they pause.
    if (!exitCode || part.desired_state !== "running") return;
    const isKnown =
      triggeredBy === "webhook"
        ? this.wasToldOfCall(String(part.id))
        : this.parts.appRuns.hasFailedBefore(part, id);
    if (isKnown) return;
    this.tell(part, lines.map(({ message }) => message).join("\n"));
  }

  noteCrash(part: SqlRow, { crashed_at = 0, last_log_lines, message }: AppRuntimeError): void {
    const before = parseJson(String(part.error_detail ?? "null")) as AppRuntimeError | null;
    if (crashed_at - (before?.crashed_at ?? 0) < quietMs) return;
    this.tell(part, last_log_lines || message);
  }

  /** Anybody may call it with what makes it fail, then with what doesn't, and so on. */
  private wasToldOfCall(partId: string): boolean {
    const now = this.parts.clock.now();
    if (now - (this.toldOfCalls.get(partId) ?? 0) < quietMs) return true;
    this.toldOfCalls.set(partId, now);
    return false;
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
