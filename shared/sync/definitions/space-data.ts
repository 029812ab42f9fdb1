import { streamHeads } from "./heads.ts";
import { type SyncStreamSpec, selectOfSpaces, tablePolicy, USER_SPACES_CTE } from "./stream.ts";

export const spaceData: SyncStreamSpec = {
  ...streamHeads.spaceData,
  autoSubscribe: true,
  with: [USER_SPACES_CTE],
  tablePolicies: [
    tablePolicy("storages", "firstOpen", "Small current configuration."),
    tablePolicy("databases", "firstOpen", "Small current configuration."),
    tablePolicy("secret_collections", "firstOpen", "Small current configuration."),
    tablePolicy("secret_environments", "firstOpen", "Small current configuration."),
    tablePolicy("secrets", "firstOpen", "Small current configuration."),
    tablePolicy("space_invitations", "firstOpen", "Small current state."),
    tablePolicy(
      "process_runs",
      "recent",
      "Process runs need active and recent completed status only.",
      { retentionDays: 7 },
    ),
    tablePolicy("api_keys", "firstOpen", "Small current configuration.", {
      selectedColumnsOnly: true,
    }),
    tablePolicy("skills", "firstOpen", "Small current configuration.", {
      selectedColumnsOnly: true,
    }),
    tablePolicy("agents", "firstOpen", "Small current configuration."),
    tablePolicy(
      "messaging_agent_accounts",
      "firstOpen",
      "Which agent answers on which chat app, and its Message link. Read-only: server-owned.",
      { selectedColumnsOnly: true },
    ),
    tablePolicy("agent_memories", "firstOpen", "Small current configuration."),
    tablePolicy(
      "app_runtimes",
      "firstOpen",
      "Runtime rows expose current desired and visible observed state.",
      {
        visibleFields: [
          "observedState",
          "slotLoopbackIp",
          "slotProxyPort",
          "slotAppPort",
          "slotDevPid",
          "errorDetail",
        ],
        metadataOnlyFields: ["observedAt", "daemonGeneration", "updatedAt"],
      },
    ),
    tablePolicy(
      "deploy_jobs",
      "recent",
      "Deploy jobs need active and recent completed status only.",
      { retentionDays: 30 },
    ),
    tablePolicy("app_domains", "firstOpen", "Small current configuration."),
    tablePolicy("tool_policies", "firstOpen", "Small current configuration."),
    tablePolicy("ai_limits", "firstOpen", "Small current configuration."),
  ],
  queries: [
    selectOfSpaces("storages"),
    selectOfSpaces("databases"),
    selectOfSpaces("secret_collections"),
    selectOfSpaces("secret_environments"),
    selectOfSpaces("secrets"),
    selectOfSpaces("space_invitations"),
    selectOfSpaces("process_runs"),
    selectOfSpaces(
      "api_keys",
      `id, space_id, user_id, name, description, key_encrypted, expires_at, revoked_at, created_at,
       updated_at`,
    ),
    selectOfSpaces(
      "skills",
      `id, space_id, name, description, container_drive_item_id, file_path, enabled, always_active,
       sort_key, deleted_at, cleanup_attempts, created_at, updated_at`,
    ),
    selectOfSpaces("agents"),
    selectOfSpaces(
      "messaging_agent_accounts",
      `id, space_id, installation_id, agent_id, provider, display_name, status, open_url,
       created_at, updated_at`,
    ),
    selectOfSpaces("agent_memories"),
    selectOfSpaces("app_runtimes"),
    selectOfSpaces(
      "deploy_jobs",
      `id, space_id, drive_item_id, requested_by, status, stage, published_commit_hash, source_type,
       source_fingerprint, source_artifact_key, runner_id, attempt_count, max_attempts, locked_at,
       lease_expires_at, last_heartbeat_at, next_attempt_at, error, component_results, started_at,
       finished_at, created_at, updated_at`,
    ),
    selectOfSpaces("app_domains"),
    selectOfSpaces("tool_policies"),
    selectOfSpaces("ai_limits"),
  ],
};
