import { randomUUID } from "node:crypto";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { ServiceParts } from "../../parts.ts";
import type { SecretPayload } from "../../vault/vault.ts";
import type { GitCredential } from "../checkout/run-git.ts";

type Parts = Pick<ServiceParts, "clock" | "database" | "rows" | "vault">;

/** What marks a row of `secrets` as one of these. */
type CredentialService = "git-pat" | "github-app" | "ssh-key";

interface CredentialKind {
  type: string;
  /** Their types, by the keys that they have in the payload. */
  fields: Record<string, string>;
}

const tokenFields = { username: "username", token: "secret" };

const kinds: Record<CredentialService, CredentialKind> = {
  "git-pat": { type: "api_key", fields: tokenFields },
  "github-app": { type: "app_credential", fields: tokenFields },
  "ssh-key": { type: "custom", fields: { private_key: "secret" } },
};

export interface NewCredential {
  /** Of an older one that this one replaces. */
  id?: string;
  service: CredentialService;
  name: string;
  payload: SecretPayload;
  metadata?: object;
}

/** Keeps what opens repositories to a space: its members see the names, and the vault has the values. */
export function saveCredential(
  { clock, database, rows, vault }: Parts,
  spaceId: string,
  { id = randomUUID(), service, name, payload, metadata }: NewCredential,
): string {
  const { type, fields } = kinds[service];
  const described = Object.entries(fields).map(([key, type]) => ({ key, source: "payload", type }));
  const now = clock.now();
  database.transaction(() => {
    vault.write(id, payload);
    rows.write("secrets", id, {
      value_id: id,
      space_id: spaceId,
      type,
      body_mode: "fields",
      name,
      service,
      fields: JSON.stringify(described),
      metadata: metadata ? JSON.stringify(metadata) : null,
      created_at: rows.read("secrets", id)?.created_at ?? now,
      updated_at: now,
    });
  });
  return id;
}

/** The row of a credential; null when the space has none by this id. */
export function findCredential({ rows }: Parts, spaceId: string, id: string): SqlRow | null {
  const row = rows.read("secrets", id);
  return row?.space_id === spaceId && Object.hasOwn(kinds, String(row.service)) ? row : null;
}

export function removeCredential({ database, rows, vault }: Parts, id: string): void {
  database.transaction(() => {
    vault.remove(id);
    rows.write("secrets", id, null);
  });
}

/** What opens the repository of a drive item. Without it git asks as anybody could. */
export function credentialOf(parts: Parts, item: SqlRow): GitCredential | undefined {
  const { credential_id, repo_url, space_id } = item;
  return credential_id
    ? credentialFor(parts, String(space_id), String(credential_id), String(repo_url ?? ""))
    : undefined;
}

/** A credential of the space, for the server of this address alone. */
export function credentialFor(
  parts: Parts,
  spaceId: string,
  credentialId: string,
  address: string,
): GitCredential | undefined {
  // Members choose it by its id, and could name any.
  const payload = findCredential(parts, spaceId, credentialId) && parts.vault.read(credentialId);
  if (!payload) return undefined;
  // Members can change what it holds.
  const [privateKey, username, token] = ["private_key", "username", "token"].map((key) =>
    String(payload[key] ?? ""),
  ) as [string, string, string];
  return privateKey ? { privateKey } : { username, token, address };
}
