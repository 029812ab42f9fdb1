import type { Database } from "../../../database.ts";
import type { UserMessage } from "../../rows/message-rows.ts";
import type { Question } from "./tool.ts";

const extent = '"Allow" also holds for all that you ask for in this conversation.';

/** What a user has allowed for the whole of a conversation. It holds for their own words there, and nobody else's. */
export class ThreadGrants {
  private constructor(
    private readonly database: Database,
    private readonly threadId: string,
  ) {}

  static of(database: Database, { isOwn, threadId }: UserMessage): ThreadGrants | null {
    return isOwn ? new ThreadGrants(database, threadId) : null;
  }

  isGranted(grant: string): boolean {
    const sql = "SELECT 1 FROM thread_grants WHERE thread_id = ? AND name = ?";
    return this.database.all(sql, [this.threadId, grant]).length > 0;
  }

  keep(grant: string): void {
    const sql = "INSERT OR IGNORE INTO thread_grants VALUES (?, ?)";
    this.database.run(sql, [this.threadId, grant]);
  }

  /** The question, with how long its "Allow" holds. */
  ask(question: Question): Question {
    return { ...question, description: [question.description, extent].join("\n\n") };
  }
}
