import { obstacleToCaller } from "../../computers/current-caller.ts";
import type { Database } from "../../database.ts";
import type { UserMessage } from "../rows/message-rows.ts";

/**
 * - "expected": only sync has brought the message, and its post may still come.
 * - "unwanted": it starts by a post, and no longer by itself.
 * - "failed": the thread's last turn, which the user can let go on.
 */
export type TurnState =
  "expected" | "unwanted" | "waiting" | "running" | "asking" | "failed" | "ended";

/** All that it takes, beside the rows, to go on with a turn. */
export interface TurnProgress {
  replyId: string;
  startedAt: number;
  /** The place in the script of the step that is played, or comes next. */
  step: number;
}

export interface LedgerEntry extends TurnProgress {
  messageId: string;
  threadId: string;
  state: TurnState;
  /** What keeps those from computers who have sent the message, or null. */
  obstacle: string | null;
}

const columns = `message_id AS messageId, thread_id AS threadId, state, reply_id AS replyId,
  started_at AS startedAt, step, obstacle`;

/** What has become of each user message. It outlasts the service, so none is answered twice or never. */
export class TurnLedger {
  constructor(private readonly database: Database) {}

  find(messageId: string): LedgerEntry | null {
    return this.select("message_id = ?", [messageId])[0] ?? null;
  }

  stateOf(messageId: string): TurnState | null {
    return this.find(messageId)?.state ?? null;
  }

  /** In the order of their messages. */
  inThread(threadId: string, state: TurnState): LedgerEntry[] {
    return this.select("state = ? AND thread_id = ?", [state, threadId]);
  }

  ofReply(threadId: string, replyId: string): LedgerEntry | undefined {
    return this.select("thread_id = ? AND reply_id = ?", [threadId, replyId])[0];
  }

  all(state: TurnState): LedgerEntry[] {
    return this.select("state = ?", [state]);
  }

  /** For whoever is being served. */
  enter(
    { id, threadId, order }: Pick<UserMessage, "id" | "threadId" | "order">,
    state: TurnState,
  ): void {
    this.database.run(
      `INSERT OR REPLACE INTO turns (message_id, thread_id, place, state, obstacle)
       VALUES (?, ?, ?, ?, ?)`,
      [id, threadId, order, state, obstacleToCaller()],
    );
  }

  setState(messageId: string, state: TurnState): void {
    this.database.run("UPDATE turns SET state = ? WHERE message_id = ?", [state, messageId]);
  }

  setProgress(messageId: string, { replyId, startedAt, step }: TurnProgress): void {
    this.database.run(
      "UPDATE turns SET reply_id = ?, started_at = ?, step = ? WHERE message_id = ?",
      [replyId, startedAt, step, messageId],
    );
  }

  remove(messageIds: string[]): void {
    this.database.run("DELETE FROM turns WHERE message_id IN (SELECT value FROM json_each(?))", [
      JSON.stringify(messageIds),
    ]);
  }

  /** The message itself may come later, by sync. */
  noteRefusedPost(userId: string, messageId: string): void {
    this.database.run("INSERT OR IGNORE INTO refused_posts VALUES (?, ?)", [userId, messageId]);
  }

  hadRefusedPost({ userId, id }: UserMessage): boolean {
    const sql = "SELECT 1 FROM refused_posts WHERE user_id = ? AND message_id = ?";
    return this.database.all(sql, [userId, id]).length > 0;
  }

  private select(condition: string, values: string[]): LedgerEntry[] {
    const sql = `SELECT ${columns} FROM turns WHERE ${condition} ORDER BY place`;
    return this.database.all(sql, values) as unknown as LedgerEntry[];
  }
}
