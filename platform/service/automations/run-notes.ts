import type { Database, Statement } from "../database.ts";

/** What the service keeps of an automation beside its row. */
export interface RunNote {
  /** Null while none is to come. */
  due_at: number | null;
  /** The message of the run that is under way, or that has failed and can be tried again. */
  message_id: string | null;
  /** Why whoever wrote the prompt may not reach computers. */
  obstacle: string | null;
  /** What the user has allowed a run, for later ones with the same prompt. A JSON list. */
  grants: string | null;
  /** The message of the last run that is over. */
  last_id: string | null;
  /** 1 when the last run has met no model, or one that has failed a one-off. Its user has been told, and it goes on from there. */
  is_cut_off: number;
}

const nothing: RunNote = {
  due_at: null,
  message_id: null,
  obstacle: null,
  grants: null,
  last_id: null,
  is_cut_off: 0,
};

const columns = Object.keys(nothing) as (keyof RunNote)[];

export class RunNotes {
  /** Asked for each message that is deleted. */
  private readonly selectOfMessage: Statement;

  constructor(private readonly database: Database) {
    this.selectOfMessage = database.statement(
      "SELECT automation_id AS id FROM automation_runs WHERE message_id = ?",
    );
  }

  read(automationId: string): RunNote {
    const sql = `SELECT ${columns.join(", ")} FROM automation_runs WHERE automation_id = ?`;
    const [note] = this.database.all(sql, [automationId]);
    return (note as unknown as RunNote | undefined) ?? nothing;
  }

  write(automationId: string, changes: Partial<RunNote>): void {
    const note = { ...this.read(automationId), ...changes };
    this.database.run(
      `INSERT OR REPLACE INTO automation_runs (automation_id, ${columns.join(", ")})
       VALUES (?${", ?".repeat(columns.length)})`,
      [automationId, ...columns.map((column) => note[column])],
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

  /** Whether the run of this message has failed, and goes on by itself. */
  isTriedAgain(messageId: string): boolean {
    const id = this.ofMessage(messageId);
    const { due_at, is_cut_off } = id ? this.read(id) : nothing;
    return is_cut_off === 1 && due_at !== null;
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
