import { randomUUID } from "node:crypto";
import { nextRunTime } from "#shared/schedules/next-run.ts";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { Conversations } from "../chat/conversations.ts";
import { ensureMainThread } from "../chat/rows/main-thread.ts";
import type { UserMessage } from "../chat/rows/message-rows.ts";
import type { RunEnd } from "../chat/turns/turn-recorder.ts";
import { obstacleToCaller, workFor } from "../computers/current-caller.ts";
import type { ServiceParts } from "../parts.ts";
import type { RowWrite } from "../sync/synced-rows.ts";
import { automationPrompt } from "./automation-prompt.ts";

/** So many failures in a row pause an automation. */
const maxFailures = 3;

/** Timers can't wait for longer than 24 days. */
const longestWaitMs = 86_400_000;

const scheduleColumns = [
  "schedule_kind",
  "schedule",
  "run_at",
  "schedule_timezone",
  "enabled",
  "paused_at",
];

/** What the service keeps of an automation beside its row. */
interface Run {
  /** Null while none is to come. */
  due_at: number | null;
  /** The message that the agent has still to answer. */
  message_id: string | null;
  /** Why whoever wrote the prompt may not reach computers. */
  obstacle: string | null;
}

/** Posts the prompts of automations when they are due. One timer waits for the next of all. */
export class AutomationRuns {
  private conversations: Conversations | null = null;
  private cancelTimer = () => {};

  constructor(private readonly parts: ServiceParts) {
    parts.rows.onChange((write) => {
      if (write?.table === "automations") this.schedule(write);
    });
    parts.database.onRollback(() => this.awaitNext());
  }

  /** What came due while no service ran is run once. */
  start(conversations: Conversations): void {
    this.conversations = conversations;
    const { database } = this.parts;
    const unscheduled = database.all(
      "SELECT * FROM automations WHERE id NOT IN (SELECT automation_id FROM automation_runs)",
    ) as SqlRow[];
    for (const row of unscheduled) {
      this.schedule({ table: "automations", id: String(row.id), before: null, after: row });
    }
    this.runDue();
  }

  close(): void {
    this.conversations = null;
    this.cancelTimer();
  }

  /** The agent has answered a message, or asks about it. */
  noteEnd({ id, threadId }: UserMessage, { error }: RunEnd): void {
    const sql = "SELECT automation_id AS id FROM automation_runs WHERE message_id = ?";
    const [automation] = this.parts.database.all(sql, [id]);
    if (automation) this.finish(String(automation.id), error?.text ?? null, threadId);
  }

  private schedule({ id, before, after }: RowWrite) {
    const { clock, database } = this.parts;
    const changes = (column: string) => (after?.[column] ?? null) !== (before?.[column] ?? null);
    if (!after) {
      database.run("DELETE FROM automation_runs WHERE automation_id = ?", [id]);
    } else if (!before || scheduleColumns.some(changes)) {
      const isOver = after.enabled !== 1 || after.paused_at;
      const nextAt = after.schedule_kind === "once" ? after.run_at : nextRunOf(after, clock.now());
      this.note(id, { due_at: isOver ? null : (nextAt as number | null) });
    }
    // A run may do what whoever has written its prompt may do, whoever renames it later.
    if (after && changes("config")) this.note(id, { obstacle: obstacleToCaller() });
    this.awaitNext();
  }

  private awaitNext() {
    const { clock, database } = this.parts;
    this.cancelTimer();
    if (!this.conversations) return;
    const [next] = database.all("SELECT min(due_at) AS at FROM automation_runs");
    if (typeof next?.at !== "number") return;
    const wait = Math.min(Math.max(next.at - clock.now(), 0), longestWaitMs);
    this.cancelTimer = clock.after(wait, () => this.runDue());
  }

  private runDue() {
    const { clock, database } = this.parts;
    const sql = "SELECT automation_id AS id FROM automation_runs WHERE due_at <= ?";
    for (const { id } of database.all(sql, [clock.now()])) {
      const row = this.parts.rows.read("automations", String(id));
      if (row) this.runOnce(row);
    }
    this.awaitNext();
  }

  private runOnce(row: SqlRow) {
    const { clock, database } = this.parts;
    const id = String(row.id);
    const next = { due_at: row.schedule_kind === "once" ? null : nextRunOf(row, clock.now()) };
    try {
      database.transaction(() => {
        this.note(id, next);
        this.run(row);
      });
    } catch (error) {
      // It must not be tried again at once, for ever.
      database.transaction(() => {
        this.note(id, next);
        this.finish(id, (error as Error).message);
      });
    }
  }

  private run(row: SqlRow) {
    const { rows, spaces } = this.parts;
    const id = String(row.id);
    const [spaceId, userId] = [String(row.space_id), String(row.user_id)];
    const { message_id, obstacle } = this.read(id);
    if (message_id && this.conversations?.isPending(message_id)) return;
    const agentId = String(row.agent_id ?? spaces.assistantOf(spaceId));
    const agent = rows.read("agents", agentId);
    if (!agent || agent.deleted_at || !spaces.hasMember(spaceId, userId)) return;

    const prompt = automationPrompt(row.config);
    if (!prompt) return this.finish(id, "This automation has no prompt.");
    const { isQuiet, ...request } = prompt;
    // The scripted agent never finds anything that is worth telling.
    if (isQuiet) return this.finish(id, null);
    const threadId = ensureMainThread(this.parts, { spaceId, userId }, agentId);
    const userMessageId = randomUUID();
    this.note(id, { message_id: userMessageId });
    workFor(obstacle, () =>
      this.conversations?.post(
        userId,
        { ...request, threadId, spaceId, userMessageId },
        { isPatient: true },
      ),
    );
  }

  private finish(id: string, error: string | null, threadId?: string) {
    const { clock, rows } = this.parts;
    const row = rows.read("automations", id);
    if (!row) return;
    this.note(id, { message_id: null });
    const isOnce = row.schedule_kind === "once";
    if (isOnce && !error) return rows.write("automations", id, null);
    const failures = error ? Number(row.consecutive_failures) + 1 : 0;
    rows.write("automations", id, {
      last_run_at: clock.now(),
      last_error: error,
      consecutive_failures: failures,
      ...(threadId && { thread_id: threadId }),
      ...(isOnce && { enabled: 0 }),
      ...(failures >= maxFailures && { paused_at: clock.now(), pause_kind: "failures" }),
    });
  }

  private read(id: string): Run {
    const sql = "SELECT due_at, message_id, obstacle FROM automation_runs WHERE automation_id = ?";
    const [run] = this.parts.database.all(sql, [id]);
    return (run as unknown as Run) ?? { due_at: null, message_id: null, obstacle: null };
  }

  private note(id: string, changes: Partial<Run>) {
    const { due_at, message_id, obstacle } = { ...this.read(id), ...changes };
    this.parts.database.run(
      `INSERT OR REPLACE INTO automation_runs (automation_id, due_at, message_id, obstacle)
       VALUES (?, ?, ?, ?)`,
      [id, due_at, message_id, obstacle],
    );
  }
}

function nextRunOf({ schedule, schedule_timezone }: SqlRow, now: number): number | null {
  return nextRunTime(String(schedule ?? ""), now, schedule_timezone as string | null);
}
