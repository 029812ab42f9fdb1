import type { SqlRow } from "#shared/sync/engine.ts";
import type { Row } from "#shared/sync/schema.ts";
import { previewOf, titleOf } from "#shared/sync/text-previews.ts";
import {
  DEFAULT_THREAD_TITLE,
  type MessageRole,
  type StreamRequestBody,
} from "#shared/types/chat.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";
import { mayBegin } from "../../sync/derived-ids.ts";
import { pickColumns } from "../../sync/synced-rows.ts";
import { assignSidebarSlots } from "./sidebar-slots.ts";

/** A thread, and whose it is. */
export interface OwnedThread {
  threadId: string;
  spaceId: string;
  userId: string;
}

export function noSuchThread(): Refusal {
  return new Refusal(404, "There is no such thread.");
}

/** What the service writes into the row of a thread. */
export class ThreadRows {
  constructor(private readonly parts: ServiceParts) {}

  /** Who asks for the thread of another does not learn that there is one. */
  owned(userId: string, threadId: string): OwnedThread {
    const row = this.read(threadId);
    const spaceId = row?.space_id;
    if (row?.user_id !== userId || !spaceId || !this.parts.spaces.hasMember(spaceId, userId)) {
      throw noSuchThread();
    }
    return { threadId, spaceId, userId };
  }

  /** Makes the thread of a post that has overtaken sync. A deleted one stays deleted. */
  ownedOrNew(userId: string, post: StreamRequestBody): OwnedThread {
    const { threadId, spaceId } = post;
    const { database, rows, spaces } = this.parts;
    if (!rows.hasKnown("threads", threadId) && spaceId && spaces.hasMember(spaceId, userId)) {
      // Its agent may be as new as itself. Clients ask again after this status.
      if (!mayBegin(database, { threadId, spaceId, userId })) {
        throw new Refusal(503, "This thread is still on its way.");
      }
      this.create({ threadId, spaceId, userId }, post);
    }
    const thread = this.owned(userId, threadId);
    if (spaceId && spaceId !== thread.spaceId) throw noSuchThread();
    return thread;
  }

  /** A thread that the agent starts from another one. */
  createChild(parentId: string, childId: string, values: Partial<Row<"threads">>): void {
    const { clock, rows } = this.parts;
    const parent: Partial<Row<"threads">> = this.read(parentId) ?? {};
    const isElsewhere = (values.agent_id ?? parent.agent_id) !== parent.agent_id;
    const agent = isElsewhere ? rows.read("agents", values.agent_id) : null;
    rows.write("threads", childId, {
      ...pickColumns(parent, ["space_id", "user_id", "agent_id", "model_id", "mode", "visibility"]),
      ...(agent?.model_id && { model_id: agent.model_id }),
      ...values,
      parent_thread_id: parentId,
      root_thread_id: parent.root_thread_id ?? parentId,
      is_main: 0,
      created_at: clock.now(),
      updated_at: clock.now(),
    });
  }

  read(threadId: string): Row<"threads"> | null {
    return this.parts.rows.read("threads", threadId);
  }

  wantsTurn(threadId: string): boolean {
    return this.read(threadId)?.desired_stream === "running";
  }

  childrenOf(threadId: string): string[] {
    const sql = "SELECT id FROM threads WHERE parent_thread_id = ?";
    return this.parts.database.all(sql, [threadId]).map(({ id }) => id as string);
  }

  /** Clients hear nothing when nothing changes, and a deleted thread does not come back. */
  update(threadId: string, values: Partial<Row<"threads">>): void {
    const row: SqlRow | null = this.read(threadId);
    if (!row || Object.entries(values).every(([column, value]) => row[column] === value)) return;
    this.parts.rows.write("threads", threadId, { ...values, updated_at: this.parts.clock.now() });
  }

  startRun(threadId: string): void {
    this.update(threadId, {
      status: "streaming",
      desired_stream: "running",
      error_text: null,
      file_undo_message_id: null,
      file_undo_change_ids: null,
      ...this.boundsOf(threadId),
    });
  }

  updateBounds(threadId: string): void {
    this.update(threadId, this.boundsOf(threadId));
  }

  noteLastMessage(threadId: string, role: MessageRole, text: string): void {
    this.update(threadId, {
      last_message_at: this.parts.clock.now(),
      last_message_preview: previewOf(text),
      last_message_role: role,
      // Who writes in an archived thread goes on with it.
      ...(role === "user" && { archived_at: null }),
    });
    const row = this.read(threadId);
    if (row) assignSidebarSlots(this.parts, row);
  }

  /** Unless it has one. */
  giveTitle(threadId: string, text: string): void {
    const title = titleOf(text);
    if (title && this.read(threadId)?.title === DEFAULT_THREAD_TITLE) {
      this.update(threadId, { title });
    }
  }

  private create({ threadId, spaceId, userId }: OwnedThread, post: StreamRequestBody) {
    const { clock, rows, spaces } = this.parts;
    rows.write("threads", threadId, {
      title: DEFAULT_THREAD_TITLE,
      space_id: spaceId,
      user_id: userId,
      agent_id: spaces.assistantOf(spaceId),
      model_id: post.modelId ?? null,
      mode: post.mode ?? "work",
      visibility: post.visibility ?? "private",
      is_main: 0,
      created_at: clock.now(),
      updated_at: clock.now(),
    });
  }

  private boundsOf(threadId: string): SqlRow {
    // One at a time, each is a single look into the index.
    const sql = `SELECT
      (SELECT min(turn_order) FROM messages WHERE thread_id = ?1) AS oldest_turn_order,
      (SELECT max(turn_order) FROM messages WHERE thread_id = ?1) AS newest_turn_order`;
    return this.parts.database.all(sql, [threadId])[0] as SqlRow;
  }
}
