import { nextRunTime } from "#shared/schedules/next-run.ts";
import type { Row } from "#shared/sync/schema.ts";
import { previewOf } from "#shared/sync/text-previews.ts";
import type { AppProcessRun, AppRuntimeError } from "#shared/types/app-preview.ts";
import { isTurnOpen, type JsonRecord, type StoredTextContent } from "#shared/types/chat.ts";
import { notifyDevices } from "../../computers/notify-devices.ts";
import type { ChatRows } from "../../conversation/rows/chat-rows.ts";
import { ensureMainThread } from "../../conversation/rows/main-thread.ts";
import type { OwnedThread } from "../../conversation/rows/thread-rows.ts";
import { parseJson } from "../../parse-json.ts";
import type { ServiceParts } from "../../parts.ts";
import { schedulesOf } from "../app-config.ts";

/** What the context of a notice says of itself. */
const processFailed = "process.failed";

/** In SQL, of a segment `s`: an agent that looks into conversations finds no notice, which may have a stranger's words. */
export const isNoFailure = `s.content ->> '$.context.event' IS NOT '${processFailed}'`;

/** A process that crashes again and again is told of once in this time. */
const quietMs = 86_400_000;

/** One whose runs fail is told of as seldom. What fails each night does so a little earlier now and then. */
const quietRunsMs = 20 * 3_600_000;

/** A run that is cut off is no loss if the next one begins so soon. */
const soonMs = 3_600_000;

type Part = Row<"app_runtimes">;

/**
 * Tells who has published an app that a process of it fails: whoever calls that hears only that it has begun. The parts
 * are rows of `app_runtimes`, as they stood before.
 */
export class ProcessFailures {
  /** When a trouble of runs was told of last. */
  private readonly toldAt = new Map<string, number>();

  constructor(
    private readonly parts: ServiceParts,
    private readonly chatRows: ChatRows,
  ) {}

  noteRun(part: Part, run: AppProcessRun): void {
    const { componentId, exitCode, lines = [], triggeredBy } = run;
    // Members end the runs of an app that they pause.
    if (!exitCode || part.desired_state !== "running") return;
    // Anybody may call a process with what makes it fail, and hide a failure of its own by that.
    const kind = triggeredBy === "webhook" ? "call" : "run";
    // With each release the process has another id.
    if (this.wasTold(`${kind} ${componentId}`)) return;
    this.tellOfError(part, lines.map(({ message }) => message).join("\n"));
  }

  noteCrash(part: Part, { crashed_at = 0, last_log_lines, message }: AppRuntimeError): void {
    const before = parseJson(part.error_detail ?? "null") as AppRuntimeError | null;
    if (crashed_at - (before?.crashed_at ?? 0) < quietMs) return;
    this.tellOfError(part, last_log_lines || message);
  }

  /** These rows of `process_runs` have ended with the program that they ran in. */
  noteCutOff(runs: Row<"process_runs">[]): void {
    for (const partId of new Set(runs.map((run) => run.fly_machine_id))) {
      const part = this.parts.rows.read("app_runtimes", partId);
      if (part?.mode !== "production" || part.desired_state !== "running") continue;
      const isSoonDue = this.isSoonDue(part);
      const { length: count } = runs.filter((run) => {
        return run.fly_machine_id === partId && !(run.triggered_by === "schedule" && isSoonDue);
      });
      if (count === 0 || this.wasTold(`cut off ${partId}`)) continue;
      const subject = count === 1 ? "A run" : `${count} runs`;
      const verb = count === 1 ? "was" : "were";
      this.tell(part, `${subject} of ${part.component_name} ${verb} cut off`);
    }
  }

  private wasTold(trouble: string): boolean {
    const now = this.parts.clock.now();
    if (now - (this.toldAt.get(trouble) ?? 0) < quietRunsMs) return true;
    this.toldAt.set(trouble, now);
    return false;
  }

  private isSoonDue({ component_name, drive_item_id }: Part): boolean {
    const { clock, publishedApps } = this.parts;
    const { components = [] } = publishedApps.find(drive_item_id) ?? {};
    const process = components.find(
      ({ name, type }) => type === "process" && name === component_name,
    );
    const now = clock.now();
    return (process ? schedulesOf(process) : []).some(
      (schedule) => (nextRunTime(schedule, now) ?? Infinity) <= now + soonMs,
    );
  }

  private tellOfError(part: Part, log: string) {
    this.tell(part, `${part.component_name} has failed: ${errorIn(log) ?? lastLineOf(log)}`);
  }

  /** On their devices, and in their conversation with the assistant. */
  private tell({ component_name: process, drive_item_id, space_id }: Part, news: string) {
    const { database, rows, spaces } = this.parts;
    const [appId, spaceId] = [String(drive_item_id), String(space_id)];
    const assistant = spaces.assistantOf(spaceId);
    if (!assistant) return;
    const title = rows.read("drive_items", appId)?.name ?? "";
    const body = previewOf(news);
    for (const userId of this.listeners(appId, spaceId)) {
      const threadId = ensureMainThread(this.parts, { spaceId, userId }, assistant);
      // First: what has failed for want of room on the disk may leave none for a notice.
      notifyDevices(this.parts, { userId, threadId, title, body });
      const text = `${title}: ${body}`;
      const context = { event: processFailed, appId, title, process };
      database.transaction(() => this.addToChat({ spaceId, userId, threadId }, { text, context }));
    }
  }

  private addToChat(thread: OwnedThread, content: StoredTextContent) {
    const { messages, threads } = this.chatRows;
    const row = threads.read(thread.threadId);
    // Not by the thread's row, which says nothing of a quiet automation.
    const role = messages.newestRole(thread.threadId);
    // One that fails every other time shall not fill the conversation.
    if (role !== "system" || row?.last_message_preview !== previewOf(content.text)) {
      // A model is told of so many turns, and these are none. A reply that is on its way needs its place in its own.
      const isAnswered = role !== "user" && !isTurnOpen(row?.status);
      const turnOrder = (isAnswered && row?.newest_turn_order) || undefined;
      messages.addNotice({ ...thread, turnOrder }, content);
      threads.updateBounds(thread.threadId);
    }
    threads.noteLastMessage(thread.threadId, "system", content.text);
  }

  /** Who has published the app, or the admins once that person has left. */
  private listeners(appId: string, spaceId: string): string[] {
    const { publishedApps, rows, spaces } = this.parts;
    const app = publishedApps.find(appId);
    if (!app) return [];
    const publisher = rows.read("deploy_jobs", app.jobId)?.requested_by ?? "";
    return spaces.hasMember(spaceId, publisher) ? [publisher] : spaces.adminsOf(spaceId);
  }
}

/** What a model is told by a notice. Not the error, which may be the words of a stranger. */
export function failureForModel({ appId, event, process, title }: JsonRecord = {}): string | null {
  if (event !== processFailed) return null;
  const [processName, appName] = [process, title].map((name) => JSON.stringify(name));
  const text = `The process ${processName} of the published app ${appName} (${appId}) has failed or was cut off. The tool "appdev" tells more of it in "release_status".`;
  // A name must not end this notice by itself.
  return text.replace(/[<>]/g, " ");
}

/** Of which a program has died. Where it was thrown stands below, and often in the last lines. */
export function errorIn(log: string): string | undefined {
  return log.split("\n").findLast((line) => /^\w*(Error|Exception)\b.*:/.test(line));
}

function lastLineOf(log: string): string {
  return log.trim().split("\n").at(-1) || "It has said nothing.";
}
