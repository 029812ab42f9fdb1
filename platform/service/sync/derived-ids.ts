import { createHash } from "node:crypto";
import { deterministicUuid, mainThreadName, uuidOfSha1 } from "#shared/sync/deterministic-uuid.ts";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { TableName } from "#shared/sync/schema.ts";
import type { Database } from "../database.ts";

/** What the id of a row is made from, where every device of its user has to find the same one. */
const derivations: Partial<Record<TableName, (row: SqlRow) => string>> = {
  threads: (row) => mainThreadId(String(row.space_id), String(row.user_id), String(row.agent_id)),
  thread_user_state: (row) => deterministicUuid(String(row.thread_id), String(row.user_id)),
};

const derivedForm = /^.{14}5/;

/**
 * Colleagues can work out such an id before its row exists, and whoever had it first would lock the user
 * out. So a new row may bear one only where it belongs.
 */
export function mayBearId(table: TableName, row: SqlRow): boolean {
  const id = String(row.id);
  const derive = derivations[table];
  return !derive || !derivedForm.test(id) || derive(row) === id.toLowerCase();
}

/** Whether a thread that isn't there yet is the user's own to begin, be it the main one with any agent of the space. */
export function mayBegin(
  database: Pick<Database, "all">,
  { threadId, spaceId, userId }: { threadId: string; spaceId: string; userId: string },
): boolean {
  const row = { id: threadId, space_id: spaceId, user_id: userId };
  if (mayBearId("threads", row)) return true;
  const agents = database.all("SELECT id FROM agents WHERE space_id = ?", [spaceId]);
  return agents.some(({ id }) => mayBearId("threads", { ...row, agent_id: id as string }));
}

export function mainThreadId(spaceId: string, userId: string, agentId: string): string {
  const hash = createHash("sha1").update(mainThreadName(spaceId, userId, agentId));
  return uuidOfSha1(hash.digest());
}
