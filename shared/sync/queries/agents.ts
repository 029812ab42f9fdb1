/*
 * Builds the SQL for agents, their messaging accounts and automations, and runs none of it. Reads
 * of a list take an id that may be lacking and go through sqlIfGiven, while writes and the read of
 * a single agent need their id. The revision of an agent starts at 0 on insert and rises with each
 * statement from reviseAgent, so a change written by another path would leave it as it was.
 */
import type { SqlValue } from "../engine.ts";
import type { agents } from "../schema/agents.ts";
import { quoted } from "../schema/table.ts";
import { type Maybe, type Query, type Statement, sql, sqlIfGiven } from "./sql.ts";

/** The lists of ids and the avatar's config are JSON text. */
export interface NewAgent {
  id: string;
  spaceId: string;
  kind: string;
  name: string;
  avatarUrl: Maybe;
  avatarConfig: Maybe;
  description: Maybe;
  instructions: string;
  modelId: Maybe;
  skillIds: Maybe;
  appInstallationIds: Maybe;
  computerIds: Maybe;
  browserProfileIds: Maybe;
  enabled: boolean;
  memoryAccess: Maybe;
  /**
   * Becomes both created_at and updated_at, so a new agent starts with the two equal.
   */
  time: number;
}

export function insertAgent(agent: NewAgent): Statement {
  return sql`
    INSERT INTO agents (id, space_id, kind, name, avatar_url, avatar_config, description,
      instructions, model_id, skill_ids, app_installation_ids, computer_ids, browser_profile_ids,
      enabled, memory_access, context_revision, deleted_at, created_at, updated_at)
    VALUES (${agent.id}, ${agent.spaceId}, ${agent.kind}, ${agent.name}, ${agent.avatarUrl},
      ${agent.avatarConfig}, ${agent.description}, ${agent.instructions}, ${agent.modelId},
      ${agent.skillIds}, ${agent.appInstallationIds}, ${agent.computerIds},
      ${agent.browserProfileIds}, ${agent.enabled}, ${agent.memoryAccess}, 0, NULL,
      ${agent.time}, ${agent.time})`;
}

/** Every change of an agent raises its revision, by which the service knows its context for stale. */
export function reviseAgent(
  agentId: string,
  values: { [Column in keyof typeof agents.columns]?: SqlValue },
): Statement {
  // Each assignment brings its own comma, because two more always follow. Without values the text
  // is still valid, and only the revision and the time change.
  const assignments = Object.keys(values).map((column) => `${quoted(column)} = ?, `);
  // The values must come in the order of their question marks: first the columns, as Object.keys
  // and Object.values go in the same order, then the time and the id. A revision that is NULL
  // counts as 0 and becomes 1.
  return [
    `UPDATE agents SET ${assignments.join("")}
       context_revision = COALESCE(context_revision, 0) + 1, updated_at = ? WHERE id = ?`,
    [...Object.values(values), Date.now(), agentId],
  ];
}

/**
 * Finds a deleted agent as well, since deleted_at is not looked at.
 */
export function selectAgent(agentId: string): Statement {
  return sql`SELECT * FROM agents WHERE id = ${agentId}`;
}

/** Deleted ones too. */
export function selectAgents(spaceId: Maybe): Query {
  // The name is compared in lower case, so "beta" comes before "Zeta". Whoever wants only living
  // agents has to look at deleted_at in the result.
  return sqlIfGiven`
    SELECT id, space_id, kind, name, avatar_url, avatar_config, description, instructions, model_id,
      skill_ids, app_installation_ids, computer_ids, browser_profile_ids, enabled, memory_access,
      context_revision, deleted_at, created_at, updated_at
    FROM agents WHERE space_id = ${spaceId} ORDER BY LOWER(name) ASC`;
}

/** The chat-app accounts that an agent uses. */
export function selectMessagingAccounts(agentId: Maybe): Query {
  // Accounts with any status but 'active' are left out, and the one changed last comes first.
  return sqlIfGiven`
    SELECT id, provider, display_name, status, open_url FROM messaging_agent_accounts
    WHERE agent_id = ${agentId} AND status = 'active' ORDER BY updated_at DESC`;
}

/**
 * Disabled and paused automations come too; enabled, paused_at and pause_kind tell them apart.
 */
export function selectAutomations(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, space_id, user_id, name, schedule_kind, schedule, run_at, schedule_timezone, enabled,
      agent_id, thread_id, config, consecutive_failures, paused_at, pause_kind, last_run_at,
      last_error, created_at, updated_at
    FROM automations WHERE space_id = ${spaceId} ORDER BY updated_at DESC`;
}
