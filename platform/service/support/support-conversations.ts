/*
 * Stores support messages in the database and wakes those who wait for them. `begin`, `continue`
 * and `answer` all end in `write`, which inserts a message and then emits an event. `untilNewer`
 * listens for that event and compares message ids, so a client only needs to remember the highest
 * id it has seen.
 */
import { EventEmitter } from "node:events";
import type { TimerClock } from "../contract.ts";
import type { Database } from "../database.ts";
import { Refusal } from "../refusal.ts";
import { until } from "../until.ts";

export interface SupportMessage {
  id: number;
  isFromTeam: boolean;
  text: string;
  sentAt: number;
}

export interface SupportConversation {
  id: number;
  messages: SupportMessage[];
}

/** What users and the support team write to each other. */
export class SupportConversations {
  /**
   * Many open messengers can wait at the same time, and 0 lifts the number of listeners at which
   * Node would warn.
   */
  private readonly news = new EventEmitter().setMaxListeners(0);

  constructor(
    private readonly database: Database,
    private readonly clock: TimerClock,
  ) {}

  /** Answers the id of the new conversation. */
  begin(userId: string, text: string): number {
    const sql = "INSERT INTO support_conversations (user_id) VALUES (?) RETURNING id";
    // The conversation and its first message are stored together, so a failed insert leaves no
    // empty conversation behind.
    return this.database.transaction(() => {
      const id = Number(this.database.all(sql, [userId])[0]?.id);
      this.write(id, text, false);
      return id;
    });
  }

  continue(userId: string, id: number, text: string) {
    // The conversation of another user gets the same answer as one that does not exist, so ids
    // reveal nothing.
    if (this.userOf(id) !== userId) throw new Refusal(404, "There is no such conversation.");
    this.write(id, text, false);
  }

  /** Writes what the team says. */
  answer(id: number, text: string) {
    if (!this.userOf(id)) throw new Refusal(404, "There is no such conversation.");
    this.write(id, text, true);
  }

  /** The conversation with the newest message comes first. */
  of(userId: string): SupportConversation[] {
    const sql = `SELECT message.* FROM support_messages AS message
      JOIN support_conversations AS conversation ON conversation.id = conversation_id
      WHERE user_id = ? ORDER BY message.id DESC`;
    // Rows come newest first and a Map keeps the order of insertion, which sorts the
    // conversations. `unshift` turns the messages of each back to oldest first. With messages 1
    // and 3 in A and 2 in B, the rows 3, 2, 1 give A with [1, 3], then B with [2].
    const conversations = new Map<number, SupportConversation>();
    for (const row of this.database.all(sql, [userId])) {
      const id = Number(row.conversation_id);
      const conversation = conversations.get(id) ?? { id, messages: [] };
      conversations.set(id, conversation);
      conversation.messages.unshift({
        id: Number(row.id),
        isFromTeam: row.is_from_team === 1,
        text: String(row.text),
        sentAt: Number(row.sent_at),
      });
    }
    return [...conversations.values()];
  }

  /** Waits for a message that is newer than the last known one, for some time. */
  async untilNewer(userId: string, lastKnown: number, patienceMs: number): Promise<void> {
    // The event fires for messages of all users, so the condition looks up this user's own last
    // id.
    const isNewer = () => this.lastMessageOf(userId) > lastKnown;
    await until(isNewer, this.news, "message", this.clock, patienceMs);
  }

  private lastMessageOf(userId: string): number {
    const sql = `SELECT max(message.id) AS last FROM support_messages AS message
      JOIN support_conversations AS conversation ON conversation.id = conversation_id
      WHERE user_id = ?`;
    // Without messages `max` gives null, which becomes 0 here.
    return Number(this.database.all(sql, [userId])[0]?.last ?? 0);
  }

  private userOf(id: number): string | null {
    const sql = "SELECT user_id AS userId FROM support_conversations WHERE id = ?";
    return (this.database.all(sql, [id])[0]?.userId as string | undefined) ?? null;
  }

  private write(id: number, text: string, isFromTeam: boolean) {
    const sql = `INSERT INTO support_messages (conversation_id, is_from_team, text, sent_at)
      VALUES (?, ?, ?, ?)`;
    this.database.run(sql, [id, Number(isFromTeam), text, this.clock.now()]);
    // Comes after the insert, because those who wait look for the message in the table.
    this.news.emit("message");
  }
}
