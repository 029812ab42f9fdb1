/*
 * Turns a database row into the typed agent that the rest of the runtime reads. The assistant's
 * description is translated while the view is made, so a view is tied to the language of that
 * moment.
 */
import { t } from "@lingui/core/macro";
import { parseRecord } from "../../json.ts";
import type { SqlRow } from "../../sync/engine.ts";
import type { AgentAvatarConfig } from "../../types/avatar.ts";

export type AgentKind = "space_assistant" | "custom";

export interface AgentView {
  id: string;
  name: string;
  kind: AgentKind;
  description: string;
  avatarUrl: string | null;
  avatarConfig: AgentAvatarConfig | null;
  modelId: string | null;
  enabled: boolean;
  /**
   * Null as long as the agent is not deleted.
   */
  deletedAt: number | null;
}

export function toAgentView(row: SqlRow): AgentView {
  // Any kind other than "space_assistant", even a missing one, counts as "custom".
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
    enabled: row.enabled === 1,
    deletedAt: (row.deleted_at ?? null) as number | null,
  };
}
