import type { Database, Statement } from "../database.ts";

/** What the service keeps of an automation beside its row. */
export interface RunNote {
  /** Null while none is to come. */
  due_at: number | null;
  /** The message of the run that is under way, or that has failed and can be tried again. */
  message_id: string | null;
  /** Why whoever wrote the prompt may not reach computers. */
  obstacle: string | null;
}

const nothing: RunNote = { due_at: null, message_id: null, obstacle: null };

export class RunNotes {
  /** Asked for each message that is deleted. */
  private readonly selectOfMessage: Statement;

  constructor(private readonly database: Database) {
    this.selectOfMessage = database.statement(
      "SELECT automation_id AS id FROM automation_runs WHERE message_id = ?",
    );
  }

  read(automationId: string): RunNote {
    const sql = "SELECT due_at, message_id, obstacle FROM automation_runs WHERE automation_id = ?";
    const [note] = this.database.all(sql, [automationId]);
    return (note as unknown as RunNote | undefined) ?? nothing;
  }

  write(automationId: string, changes: Partial<RunNote>): void {
    const { due_at, message_id, obstacle } = { ...this.read(automationId), ...changes };
    this.database.run(
      `INSERT OR REPLACE INTO automation_runs (automation_id, due_at, message_id, obstacle)
       VALUES (?, ?, ?, ?)`,
      [automationId, due_at, message_id, obstacle],
    );
  }

  remove(automationId: string): void {
    this.database.run("DELETE FROM automation_runs WHERE automation_id = ?", [automationId]);
  }

  nextDue(): number | null {
    const [next] = this.database.all("SELECT min(due_at) AS at FROM automation_runs");
    return typeof next?.at === "number" ? next.at : null;
  }

  due(now: number): string[] {
    return this.ids("SELECT automation_id AS id FROM automation_runs WHERE due_at <= ?", now);
  }

  ofMessage(messageId: string): string | null {
    const [automation] = this.selectOfMessage.all([messageId]);
    return automation ? String(automation.id) : null;
  }

  /** Automations whose run lies in a thread. */
  inThread(threadId: string): string[] {
    return this.ids(
      `SELECT automation_id AS id FROM automation_runs CROSS JOIN turns USING (message_id)
       WHERE thread_id = ?`,
      threadId,
    );
  }

  private ids(sql: string, value: string | number): string[] {
    return this.database.all(sql, [value]).map(({ id }) => String(id));
  }
}
