import type { SqlRow } from "#shared/sync/engine.ts";
import type { RowUpload, UploadRules } from "../sync/upload-rules.ts";
import { assignSidebarSlots } from "./rows/sidebar-slots.ts";
import { amendUploadedRow } from "./rows/uploaded-columns.ts";
import type { Admission, AdmissionParts } from "./turns/admission.ts";
import type { Stops } from "./turns/stops.ts";

/** With these a thread changes its place in the sidebar. */
const slotColumns = ["archived_at", "agent_id", "is_main"] as const;

/** What follows for turns when clients upload threads, messages and agents. */
export class ChatUploads implements UploadRules {
  constructor(
    private readonly parts: AdmissionParts,
    private readonly admission: Admission,
    private readonly stops: Stops,
  ) {}

  amend(upload: RowUpload, after: SqlRow): SqlRow | "ignore" {
    return amendUploadedRow(this.parts.rows, upload, after, this.parts.timers.now());
  }

  follow(uploads: RowUpload[]): void {
    const { queue, recorder, rows } = this.parts;
    const threadIds = new Set<string>();
    const deletedAt = this.parts.timers.now();
    for (const upload of uploads) {
      const { table, id, before, values } = upload;
      if (table === "threads") {
        this.followThread(upload, deletedAt);
        if (values.desired_stream) threadIds.add(id);
      } else if (table === "messages") {
        const threadId = String(before?.thread_id ?? values.thread_id);
        this.followMessage(upload, threadId);
        threadIds.add(threadId);
      } else if (table === "agents" && values.deleted_at) {
        this.deleteThreadsOf(id);
      }
    }
    // Only now: the wish for a turn comes before its message, and one deletion before the next.
    for (const threadId of threadIds) {
      rows.threads.updateBounds(threadId);
      queue.startNext(threadId);
      recorder.settleIntent(threadId);
    }
  }

  private followThread({ id, op, before, values }: RowUpload, deletedAt: number) {
    const { database, rows, timers } = this.parts;
    if (!before) return this.bringBack(id);
    if (op === "DELETE") {
      rows.deletedThreads.keep(before, deletedAt);
      this.deleteContent(id, deletedAt);
    }
    if (values.desired_stream === "stopped") {
      this.stops.uploaded(id, Number(values.updated_at ?? timers.now()));
    }

    const after = rows.threads.read(id);
    if (op === "PATCH" && slotColumns.every((column) => after?.[column] === before[column])) return;
    for (const thread of after ? [before, after] : [before]) {
      assignSidebarSlots({ database, rows: rows.synced }, thread);
    }
  }

  private followMessage({ id, op }: RowUpload, threadId: string) {
    const { queue, rows } = this.parts;
    if (op === "DELETE") {
      queue.drop(threadId, [id]);
      rows.messages.delete([id]);
      return;
    }
    const message = rows.messages.userMessage(id);
    if (message?.isReady) this.admission.expect(message);
  }

  /** The threads of all users. */
  private deleteThreadsOf(agentId: string) {
    const { database, rows } = this.parts;
    const threads = database.all("SELECT id FROM threads WHERE agent_id = ?", [agentId]);
    for (const threadId of threads.map(({ id }) => id as string)) {
      rows.synced.write("threads", threadId, null);
      this.deleteContent(threadId);
    }
  }

  /** @param keptAt when its user has deleted it, and may take that back. */
  private deleteContent(threadId: string, keptAt: number | null = null) {
    const { queue, rows } = this.parts;
    // First, or they would be kept as those that a Stop has ended.
    for (const childId of rows.threads.childrenOf(threadId)) {
      const child = rows.threads.read(childId);
      if (child && keptAt !== null) rows.deletedThreads.keep(child, keptAt);
      rows.synced.write("threads", childId, null);
      this.deleteContent(childId, keptAt);
    }
    const messageIds = rows.messages.allOf(threadId);
    queue.drop(threadId, messageIds);
    rows.messages.delete(messageIds);
  }

  /** What belonged to a thread that its user has taken back. A new one has nothing. */
  private bringBack(threadId: string) {
    const { database, queue, rows } = this.parts;
    const thread = rows.threads.read(threadId);
    if (!thread || !rows.deletedThreads.find(thread)) return;
    for (const id of rows.deletedThreads.bringBack(threadId)) {
      queue.recoverThread(id);
      this.admission.recoverThread(id);
    }
    assignSidebarSlots({ database, rows: rows.synced }, thread);
  }
}
