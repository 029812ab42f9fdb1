/*
 * Reads, makes and deletes threads, and reads what hangs on them: subscriptions and the times at
 * which users last read. Lookups that take a `Maybe` give no query while an id is missing, so they
 * can be built before a space or thread is known. Columns tell a thread's place:
 * `parent_thread_id` marks a child, `sidebar_slot` a place in the sidebar, and `is_main` an
 * agent's main thread.
 */
import { type Maybe, type Query, type Statement, sql, sqlIfGiven } from "./sql.ts";

/**
 * Both ends of the range count, and a NULL slot fails it. So a thread that `ensureMainThread` puts
 * in slot 0 and one that `insertSidebarThread` puts in slot 1 are listed, while `insertThread`
 * sets no slot.
 */
export function selectSidebarThreads(spaceId: Maybe, userId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, title, status, created_at, updated_at, last_message_at, last_message_preview,
      last_message_role, automation_id, agent_id, parent_thread_id, root_thread_id, visibility,
      oldest_turn_order, newest_turn_order, is_main, archived_at, sidebar_slot, messaging_provider
    FROM threads
    WHERE space_id = ${spaceId} AND user_id = ${userId} AND parent_thread_id IS NULL
      AND sidebar_slot BETWEEN 0 AND 5 AND archived_at IS NULL
    ORDER BY agent_id ASC, sidebar_slot ASC`;
}

/** Conversations that agents have begun, and in which one waits for the user. No list of chats has them. */
export function selectAskingChildren(spaceId: Maybe, userId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, title, status, created_at, last_message_at, parent_thread_id FROM threads
    WHERE space_id = ${spaceId} AND user_id = ${userId} AND parent_thread_id IS NOT NULL
      AND status = 'awaiting_action'`;
}

/** The main thread of the space's assistant. */
export function selectMainThread(spaceId: Maybe, userId: Maybe): Query {
  return sqlIfGiven`
    SELECT t.id, t.title, t.status, t.last_message_at, t.agent_id
    FROM threads t JOIN agents a ON a.id = t.agent_id
    WHERE t.space_id = ${spaceId} AND t.user_id = ${userId} AND t.is_main = 1
      AND a.kind = 'space_assistant'
    LIMIT 1`;
}

/**
 * An archived thread is found too, and `archived_at` tells it apart; `ensureMainThread` clears
 * that column.
 */
export function selectAgentMainThread(spaceId: string, userId: string, agentId: string): Statement {
  return sql`
    SELECT id, archived_at FROM threads
    WHERE space_id = ${spaceId} AND user_id = ${userId} AND agent_id = ${agentId} AND is_main = 1
    LIMIT 1`;
}

/** Two at most, which is enough to tell whether just one thread has the plan. */
export function selectThreadsForPlanFile(spaceId: Maybe, containerId: Maybe, path: Maybe): Query {
  return sqlIfGiven`
    SELECT id, status FROM threads
    WHERE space_id = ${spaceId} AND plan_container_drive_item_id = ${containerId}
      AND plan_file_path = ${path}
    LIMIT 2`;
}

export function selectThreadById(threadId: Maybe): Query {
  return sqlIfGiven`SELECT * FROM threads WHERE id = ${threadId}`;
}

export function selectThreadTitle(threadId: Maybe): Query {
  return sqlIfGiven`SELECT id, title FROM threads WHERE id = ${threadId}`;
}

/**
 * The left join keeps a child whose agent has no row here; its `agent_name` is then NULL.
 */
export function selectChildThreads(parentThreadId: Maybe): Query {
  return sqlIfGiven`
    SELECT t.id, t.title, t.status, t.created_at, t.task_plan, a.name AS agent_name
    FROM threads t LEFT JOIN agents a ON a.id = t.agent_id
    WHERE t.parent_thread_id = ${parentThreadId}`;
}

export function selectThreadSubscriptions(threadId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, event, target_id, label FROM thread_subscriptions
    WHERE thread_id = ${threadId} ORDER BY created_at ASC`;
}

/**
 * The inserts use `time` for both `created_at` and `updated_at`. A missing `modelId` is bound as
 * NULL, which leaves the thread without a model of its own.
 */
export interface NewThread {
  id: string;
  title: string;
  spaceId: string;
  userId: string;
  agentId: string;
  modelId?: Maybe;
  time: number;
}

/**
 * Unless told otherwise, the thread is private, in the mode "ask" and not a main one. `isMain` is
 * bound as 1 or 0, the form that the `is_main = 1` conditions above compare with.
 */
export function insertThread(
  thread: NewThread & {
    rootThreadId?: Maybe;
    mode?: string;
    visibility?: string;
    isMain?: boolean;
  },
): Statement {
  const { id, title, spaceId, userId, agentId, modelId, time, rootThreadId } = thread;
  const { mode = "ask", visibility = "private", isMain = false } = thread;
  return sql`
    INSERT INTO threads (id, title, space_id, user_id, created_at, updated_at, root_thread_id,
      model_id, mode, visibility, agent_id, is_main)
    VALUES (${id}, ${title}, ${spaceId}, ${userId}, ${time}, ${time}, ${rootThreadId},
      ${modelId}, ${mode}, ${visibility}, ${agentId}, ${isMain})`;
}

/**
 * Makes an agent's main thread, or brings it back to its slot. Run both in one transaction. An agent that has just gone
 * with its space gets none, though stores may still name it.
 */
export function ensureMainThread(thread: NewThread): Statement[] {
  const { id, title, spaceId, userId, agentId, modelId, time } = thread;
  // For a new id with a known agent, the first statement inserts and the second writes the same
  // values again. For an id that exists, the first does nothing, and the second clears
  // `archived_at` and sets slot 0 but leaves `mode` and `created_at` alone. With neither the
  // thread nor the agent there, both change nothing.
  return [
    sql`
      INSERT INTO threads (id, title, space_id, user_id, agent_id, is_main, model_id, mode,
        visibility, sidebar_slot, created_at, updated_at)
      SELECT ${id}, ${title}, ${spaceId}, ${userId}, ${agentId}, 1, ${modelId}, 'ask',
        'private', 0, ${time}, ${time}
      WHERE NOT EXISTS (SELECT 1 FROM threads WHERE id = ${id})
        AND EXISTS (SELECT 1 FROM agents WHERE id = ${agentId})`,
    sql`
      UPDATE threads SET title = ${title}, agent_id = ${agentId}, is_main = 1, model_id = ${modelId},
        visibility = 'private', sidebar_slot = 0, archived_at = NULL, updated_at = ${time}
      WHERE id = ${id}`,
  ];
}

/** It shares the first place; the service numbers them anew once it has a message. */
export function insertSidebarThread(thread: NewThread): Statement {
  const { id, title, spaceId, userId, agentId, modelId, time } = thread;
  return sql`
    INSERT INTO threads (id, title, space_id, user_id, agent_id, is_main, model_id, mode,
      visibility, sidebar_slot, created_at, updated_at)
    VALUES (${id}, ${title}, ${spaceId}, ${userId}, ${agentId}, 0, ${modelId}, 'ask',
      'private', 1, ${time}, ${time})`;
}

/** With all that the agent has started from it. */
export function deleteThread(threadId: string): Statement[] {
  // The first delete reaches descendants at any depth, as long as they name this thread as their
  // root. For a thread in the middle of a tree, those that name a higher root stay.
  return [
    sql`DELETE FROM threads WHERE root_thread_id = ${threadId}`,
    sql`DELETE FROM threads WHERE id = ${threadId}`,
  ];
}

export function deleteEmptyThread(threadId: string): Statement {
  // The check is part of the delete itself, so a thread whose `last_message_at` was set after the
  // caller last looked is kept.
  return sql`DELETE FROM threads WHERE id = ${threadId} AND last_message_at IS NULL`;
}

export function selectThreadUserStates(spaceId: Maybe, userId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, thread_id, last_read_at FROM thread_user_state
    WHERE space_id = ${spaceId} AND user_id = ${userId}`;
}

export function selectThreadUserState(threadId: string, userId: string): Statement {
  return sql`
    SELECT id, thread_id, last_read_at FROM thread_user_state
    WHERE thread_id = ${threadId} AND user_id = ${userId} LIMIT 1`;
}
