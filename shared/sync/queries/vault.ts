/*
 * Reads what a space keeps in its vault and around it: storages, databases, API keys, and secrets
 * with their collections and environments. Secrets can be read whole, as the columns of a list, or
 * as a small summary that shows whether the list has to be read again.
 */
import { type Maybe, type Query, type Statement, sql, sqlIfGiven } from "./sql.ts";

/**
 * Managed storages come first, since 1 sorts before 0 in descending order, and within each group
 * the oldest leads.
 */
export function selectStorages(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT * FROM storages WHERE space_id = ${spaceId} AND deleted_at IS NULL
    ORDER BY managed DESC, created_at ASC`;
}

export function selectManagedStorageIds(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT id FROM storages
    WHERE space_id = ${spaceId} AND managed = 1 AND provider = 'tigris' AND deleted_at IS NULL`;
}

/** Deleted ones too. */
export function selectDatabases(spaceId: Maybe): Query {
  return sqlIfGiven`SELECT * FROM databases WHERE space_id = ${spaceId}`;
}

export function selectApiKeys(spaceId: Maybe): Query {
  return sqlIfGiven`SELECT * FROM api_keys WHERE space_id = ${spaceId} ORDER BY created_at ASC`;
}

export function selectSecrets(spaceId: Maybe): Query {
  return sqlIfGiven`SELECT * FROM secrets WHERE space_id = ${spaceId} ORDER BY updated_at DESC`;
}

/** The columns that a vault shows: of thousands of rows, each further one takes its time. */
export function selectListedSecrets(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, name, type, body_mode, service, collection_id, environment_id, fields, metadata,
      created_at, updated_at
    FROM secrets WHERE space_id = ${spaceId} ORDER BY updated_at DESC`;
}

/** One row, which changes with any of them. */
export function selectSecretsState(spaceId: Maybe): Query {
  // The count notices a removal that the newest time can miss: when the older of two secrets goes,
  // `changed_at` stays but `total` falls from 2 to 1. An empty space still gives a row, with 0 and
  // NULL.
  return sqlIfGiven`
    SELECT count(*) AS total, max(updated_at) AS changed_at FROM secrets WHERE space_id = ${spaceId}`;
}

export function selectSecret(secretId: string): Statement {
  return sql`SELECT * FROM secrets WHERE id = ${secretId}`;
}

export function selectSecretCollections(spaceId: Maybe): Query {
  return sqlIfGiven`SELECT * FROM secret_collections WHERE space_id = ${spaceId} ORDER BY name ASC`;
}

export function selectSecretEnvironments(spaceId: Maybe): Query {
  return sqlIfGiven`SELECT * FROM secret_environments WHERE space_id = ${spaceId} ORDER BY name ASC`;
}

export function selectGitCredentialSecrets(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, name, service, fields, metadata FROM secrets
    WHERE space_id = ${spaceId} AND service IN ('github-app', 'ssh-key', 'git-pat')`;
}
