/*
 * Creates, reveals, changes, moves and deletes the secrets of one space. A secret has two halves
 * under the same id: its row in `secrets`, and its payload, which the vault encrypts. Methods that
 * take the id of an existing secret pass through `find` first, which settles whether the asker may
 * touch it. Creating, changing and moving then end in `write`, which stores both halves in one
 * transaction.
 */
import { randomUUID } from "node:crypto";
import type { Row } from "#shared/sync/schema.ts";
import type { SecretField, SecretScope, SecretValues } from "#shared/types/secret.ts";
import { refuseOthers } from "../git/connecting/git-credentials.ts";
import { refuseLongName } from "../long-names.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { isConnection, removeSecrets, type SecretParts } from "./remove-secrets.ts";
import { SecretGroups } from "./secret-groups.ts";

/** What it leaves out stays as it is. */
export interface SecretContent {
  name?: string;
  payload?: SecretValues;
  /** Plain values, which every member sees. */
  metadata?: SecretValues;
  fields?: readonly SecretField[];
  expiresAt?: number;
}

export interface NewSecret extends SecretContent, SecretScope {
  type: string;
  bodyMode: string;
}

/** As a user may delete them: admins those of others too. */
export function deletableSecrets(
  parts: SecretParts & Pick<ServiceParts, "spaces">,
  spaceId: string,
  userId: string,
): Secrets {
  // Without a user id the secrets behave as for the service itself, so `find` has no asker to hold
  // against the owner.
  const isAdmin = parts.spaces.roleOf(spaceId, userId) === "admin";
  return new Secrets(parts, spaceId, isAdmin ? undefined : userId);
}

/** The secrets of one space. Those of another space are refused like unknown ones. */
export class Secrets {
  readonly groups: SecretGroups;

  constructor(
    private readonly parts: SecretParts,
    private readonly spaceId: string,
    /** Who asks; undefined for the service itself. */
    private readonly userId?: string,
  ) {
    this.groups = new SecretGroups(parts, spaceId, userId);
  }

  reveal(id: string): SecretValues {
    // `find` comes first, so an unknown id is answered with 404 before anything is said about
    // connections.
    if (isConnection(this.find(id))) throw new Refusal(403, "A connection keeps its credentials.");
    const payload = this.parts.vault.read(id);
    if (payload) return payload;
    throw new Refusal(503, "This secret was encrypted with another key than the one in vault.key.");
  }

  /** Answers the id. */
  create({ type, bodyMode, collectionId, environmentId, ...content }: NewSecret): string {
    const id = randomUUID();
    // Used for both times. In `write` the given columns are spread after its own `updated_at`, so
    // a new row bears one and the same instant twice.
    const now = this.parts.clock.now();
    this.write(id, content, {
      value_id: id,
      space_id: this.spaceId,
      type,
      body_mode: bodyMode,
      ...this.groups.scopeColumns({ collectionId, environmentId }),
      created_at: now,
      updated_at: now,
    });
    return id;
  }

  update(id: string, content: SecretContent): void {
    if (isConnection(this.find(id))) throw new Refusal(403, "A connection changes by itself only.");
    this.write(id, content);
  }

  move(id: string, scope: SecretScope): void {
    // Only the refusal counts here; the row isn't needed. Unlike `update`, a move is open to
    // connections too.
    this.find(id);
    this.write(id, {}, this.groups.scopeColumns(scope));
  }

  delete(id: string): void {
    removeSecrets(this.parts, [this.find(id)]);
  }

  private find(id: string): Row<"secrets"> {
    const row = this.parts.rows.read("secrets", id);
    // A missing row yields undefined, which differs from the space's id too, so one comparison
    // covers both cases.
    if (row?.space_id !== this.spaceId) throw new Refusal(404, "There is no such secret.");
    refuseOthers(this.parts, row, this.userId);
    return row;
  }

  /**
   * Checks no access: callers with an existing id must have called `find`.
   */
  private write(id: string, content: SecretContent, columns: Partial<Row<"secrets">> = {}) {
    const { clock, database, rows, vault } = this.parts;
    const { name, payload, metadata, fields, expiresAt } = content;
    const stored = rows.read("secrets", id);
    refuseLongName(name, stored?.name);
    for (const { key } of fields ?? []) {
      // `fields` is stored as JSON text, so the key is looked up with its quotes: "use" isn't
      // found in a stored "user". A key that is already there isn't measured again.
      if (!stored?.fields?.includes(JSON.stringify(key))) refuseLongName(key);
    }
    // The vault goes first: if it refuses for want of a key, the row isn't touched.
    database.transaction(() => {
      if (payload) vault.write(id, payload);
      rows.write("secrets", id, {
        updated_at: clock.now(),
        ...columns,
        ...(name && { name }),
        ...(metadata && { metadata: JSON.stringify(metadata) }),
        ...(fields && { fields: JSON.stringify(fields) }),
        ...(expiresAt !== undefined && { expires_at: expiresAt }),
      });
    });
  }
}
