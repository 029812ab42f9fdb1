import { randomUUID } from "node:crypto";
import type { Row } from "#shared/sync/schema.ts";
import type { Database } from "../../database.ts";
import { refuseLongName } from "../../long-names.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";
import type { SecretPayload } from "../../vault/vault.ts";
import type { GitCredential } from "../checkout/run-git.ts";
import { serverOf } from "./remote-address.ts";

type Parts = Pick<ServiceParts, "clock" | "database" | "rows" | "vault">;

type ReadingParts = Pick<ServiceParts, "database" | "rows" | "settings" | "vault">;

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
  /** Of what was typed: who did, and the repository that it has opened already. */
  use?: CredentialUse;
}

interface CredentialUse {
  addedBy?: string;
  address?: string;
}

/** Keeps what opens repositories to a space: its members see the names, and the vault has the values. */
export function saveCredential(
  { clock, database, rows, vault }: Parts,
  spaceId: string,
  { id = randomUUID(), service, name, payload, metadata, use }: NewCredential,
): string {
  const { type, fields } = kinds[service];
  refuseLongName(name);
  const described = Object.entries(fields).map(([key, type]) => ({ key, source: "payload", type }));
  const now = clock.now();
  database.transaction(() => {
    vault.write(id, payload);
    if (use) noteUse(database, id, use);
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
export function findCredential(
  { rows }: Pick<Parts, "rows">,
  spaceId: string,
  id: string,
): Row<"secrets"> | null {
  const row = rows.read("secrets", id);
  return row?.space_id === spaceId && Object.hasOwn(kinds, String(row.service)) ? row : null;
}

/** What opens the repositories of an account of the code host. */
export function findAccount(
  { database }: Pick<Parts, "database">,
  spaceId: string,
  account: string,
): Row<"secrets"> | undefined {
  const sql = `SELECT * FROM secrets
    WHERE space_id = ? AND service = 'github-app' AND metadata ->> 'accountLogin' = ?`;
  return database.all(sql, [spaceId, account])[0] as Row<"secrets"> | undefined;
}

/** Members use each other's tokens and keys for repositories, and for nothing else. Without a user the service asks. */
export function refuseOthers(
  { database }: Pick<Parts, "database">,
  { id, service }: Row<"secrets">,
  userId: string | undefined,
): void {
  const isOfPerson = service === "git-pat" || service === "ssh-key";
  if (!userId || !isOfPerson || isAddedBy(database, id, userId)) return;
  throw new Refusal(
    403,
    "Only who has added this token or key can see or change it. Admins can delete it.",
  );
}

/** What opens the repository of a drive item. Without it git asks as anybody could. */
export function credentialOf(parts: ReadingParts, item: Row<"drive_items">) {
  const { credential_id } = item;
  const spaceId = String(item.space_id);
  const address = item.repo_url ?? "";
  const owner = address.split("/").at(-2) ?? "";
  // An account that was disconnected meanwhile has come back as a new one.
  const row =
    credential_id &&
    (findCredential(parts, spaceId, credential_id) ?? findAccount(parts, spaceId, owner));
  // Members can change the address.
  const isOfServer = row && serversOf(parts, row).includes(serverOf(address));
  return isOfServer ? readCredential(parts, row, address) : undefined;
}

/**
 * The credential that a user has chosen for a new repository. It goes to its own server only, or whoever named another
 * one would read it there.
 */
export function chosenCredential(
  parts: ReadingParts,
  { spaceId, userId }: { spaceId: string; userId: string },
  credentialId: string,
  address: string,
): GitCredential {
  const row = findCredential(parts, spaceId, credentialId);
  const credential = row && readCredential(parts, row, address);
  if (!credential) throw new Refusal(404, "This credential is no longer there.");
  const servers = serversOf(parts, row);
  if (servers.includes(serverOf(address))) return credential;
  if (servers.length > 0) {
    const reason = `This credential is for ${servers.join(" and ")} only. Add one for this server.`;
    throw new Refusal(403, reason);
  }
  if (isAddedBy(parts.database, credentialId, userId)) return credential;
  throw new Refusal(
    403,
    "This credential is still unused. Only who has added it can use it first.",
  );
}

/** From now on the credential is for the server of this repository. */
export function settleCredential(database: Database, credentialId: string, address: string): void {
  const isSettled = usesOf(database, credentialId).some((use) => use.address !== null);
  if (!isSettled) noteUse(database, credentialId, { address });
}

function noteUse(database: Database, credentialId: string, { address, addedBy }: CredentialUse) {
  const sql = "INSERT INTO git_credential_uses (credential_id, address, added_by) VALUES (?, ?, ?)";
  database.run(sql, [credentialId, address ?? null, addedBy ?? null]);
}

function isAddedBy(database: Database, credentialId: string, userId: string): boolean {
  return usesOf(database, credentialId).some(({ added_by }) => added_by === userId);
}

function usesOf(database: Database, credentialId: string) {
  const sql = "SELECT address, added_by FROM git_credential_uses WHERE credential_id = ?";
  return database.all(sql, [credentialId]) as { address: string | null; added_by: string | null }[];
}

/** The servers that may learn a credential. */
function serversOf({ database, settings }: ReadingParts, { id, service }: Row<"secrets">) {
  if (service === "github-app") return [serverOf(settings.codeHostUrl)];
  const addresses = usesOf(database, id).flatMap(({ address }) => address ?? []);
  return [...new Set(addresses.map(serverOf))].filter(Boolean);
}

function readCredential(
  { vault }: ReadingParts,
  { id }: Row<"secrets">,
  address: string,
): GitCredential | undefined {
  const payload = vault.read(id);
  if (!payload) return undefined;
  // Members can change what it holds.
  const [privateKey, username, token] = ["private_key", "username", "token"].map((key) =>
    String(payload[key] ?? ""),
  ) as [string, string, string];
  return privateKey ? { privateKey } : { username, token, address };
}
