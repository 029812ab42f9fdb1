/*
 * Turns a raw agent row from the database into the typed shape the rest of the runtime reads.
 * Missing text becomes an empty string, ids stored as JSON text become arrays, and numeric flags
 * become booleans.
 */
import { t } from "@lingui/core/macro";
import { listOf, parseJson, parseRecord } from "../../../json.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import type { AgentAvatarConfig } from "../../../types/avatar.ts";

export type AgentKind = "space_assistant" | "custom";

export interface AgentView {
  id: string;
  name: string;
  kind: AgentKind;
  description: string;
  avatarUrl: string | null;
  avatarConfig: AgentAvatarConfig | null;
  instructions: string;
  modelId: string | null;
  skillIds: string[];
  appInstallationIds: string[];
  computerIds: string[];
  browserProfileIds: string[];
  /**
   * True for a stored 1 and nothing else, so a null column reads as disabled.
   */
  enabled: boolean;
  memoryAccess: string;
  deletedAt: number | null;
}

export function toAgentView(row: SqlRow): AgentView {
  // Any other stored value, null included, counts as "custom".
  const kind = row.kind === "space_assistant" ? row.kind : "custom";
  return {
    id: String(row.id),
    name: String(row.name ?? ""),
    kind,
    description:
      kind === "space_assistant"
        ? t`Your assistant for everything in this space.`
        : String(row.description ?? ""),
    avatarUrl: (row.avatar_url ?? null) as string | null,
    avatarConfig: parseRecord(row.avatar_config) as AgentAvatarConfig | null,
    modelId: (row.model_id ?? null) as string | null,
    instructions: String(row.instructions ?? ""),
    skillIds: idsOf(row.skill_ids),
    appInstallationIds: idsOf(row.app_installation_ids),
    computerIds: idsOf(row.computer_ids),
    browserProfileIds: idsOf(row.browser_profile_ids),
    enabled: row.enabled === 1,
    memoryAccess: String(row.memory_access ?? "write"),
    deletedAt: (row.deleted_at ?? null) as number | null,
  };
}

/**
 * Entries that are not strings are dropped: '["a",1]' gives ["a"].
 */
function idsOf(json: unknown): string[] {
  return listOf(parseJson(json)).filter((id) => typeof id === "string");
}
