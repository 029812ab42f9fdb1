import { randomBytes, randomUUID } from "node:crypto";
import { hashOf } from "../auth/users.ts";
import { refuseLongName } from "../long-names.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";

export const apiKeyPrefix = "tovane_";

const dayMs = 86_400_000;

type Parts = Pick<ServiceParts, "clock" | "database" | "rows" | "spaces" | "vault">;

/**
 * The keys by which programs of a space reach the service. Members see their rows. A key belongs to its space, and
 * outlasts the membership of who made it. Those of another space are refused like unknown ones.
 */
export class ApiKeys {
  constructor(private readonly parts: Parts) {}

  /** Answers the id. */
  create(spaceId: string, userId: string, name: string, expiresAt: number | null = null): string {
    const { clock, database, rows, vault } = this.parts;
    refuseLongName(name);
    const id = randomUUID();
    const key = apiKeyPrefix + randomBytes(32).toString("base64url");
    const now = clock.now();
    database.transaction(() => {
      vault.write(id, { key });
      database.run("INSERT INTO api_key_hashes VALUES (?, ?)", [hashOf(key), id]);
      rows.write("api_keys", id, {
        space_id: spaceId,
        user_id: userId,
        name,
        expires_at: expiresAt,
        created_at: now,
        updated_at: now,
      });
    });
    return id;
  }

  /** Some to try, of which the second has expired. */
  addSamples(spaceId: string, userId: string, count: number): void {
    const { clock, database } = this.parts;
    database.transaction(() => {
      for (let number = 1; number <= count; number++) {
        const expiresAt = number === 2 ? clock.now() - dayMs : null;
        this.create(spaceId, userId, `Key ${number}`, expiresAt);
      }
    });
  }

  setActive(spaceId: string, id: string, isActive: boolean): void {
    const { clock, rows } = this.parts;
    this.requireKey(spaceId, id);
    const now = clock.now();
    rows.write("api_keys", id, { revoked_at: isActive ? null : now, updated_at: now });
  }

  delete(spaceId: string, id: string): void {
    const { database, rows, vault } = this.parts;
    this.requireKey(spaceId, id);
    database.transaction(() => {
      database.run("DELETE FROM api_key_hashes WHERE key_id = ?", [id]);
      vault.remove(id);
      rows.write("api_keys", id, null);
    });
  }

  reveal(spaceId: string, id: string): string {
    this.requireKey(spaceId, id);
    const key = this.parts.vault.read(id)?.key;
    if (typeof key === "string") return key;
    throw new Refusal(503, "This key was encrypted with another key than the one in vault.key.");
  }

  /** The space that a key opens now; null for a false, deactivated, expired or deleted one. */
  spaceOpenedBy(key: string): string | null {
    const { clock, database, rows, spaces } = this.parts;
    const sql = "SELECT key_id FROM api_key_hashes WHERE key_hash = ?";
    const [known] = database.all(sql, [hashOf(key)]);
    const row = known ? rows.read("api_keys", String(known.key_id)) : null;
    if (!row || row.revoked_at !== null) return null;
    if (row.expires_at !== null && row.expires_at <= clock.now()) return null;
    return spaces.exists(row.space_id) ? row.space_id : null;
  }

  private requireKey(spaceId: string, id: string) {
    if (this.parts.rows.read("api_keys", id)?.space_id === spaceId) return;
    throw new Refusal(404, "There is no such API key.");
  }
}
