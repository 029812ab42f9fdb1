import { createHash, randomBytes, randomUUID } from "node:crypto";
import { z } from "zod";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import type { StoredFile } from "../stored-file.ts";

export interface User {
  id: string;
  email: string;
  /** The key of the user's picture; each new picture has another. */
  image?: string;
}

/** An e-mail address, in the one spelling by which the service knows it. */
export const emailAddress = z
  .string()
  .trim()
  .toLowerCase()
  .max(254)
  .regex(/^[^\s@\p{C}]+@[^\s@.\p{C}]+(\.[^\s@.\p{C}]+)+$/u);

/** The people who have signed in, their sessions and their pictures. */
export class Users {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
  ) {}

  byId(id: string): User | null {
    return this.find("id = ?", id);
  }

  byAddress(email: string): User | null {
    return this.find("email = ?", email);
  }

  bySession(token: string): User | null {
    return this.find("id = (SELECT user_id FROM sessions WHERE token_hash = ?)", hashOf(token));
  }

  /** The user of an address; the first call makes them. */
  ofAddress(email: string): User {
    this.database.run("INSERT OR IGNORE INTO users (id, email, created_at) VALUES (?, ?, ?)", [
      randomUUID(),
      email,
      this.clock.now(),
    ]);
    return this.find("email = ?", email) as User;
  }

  /** Answers the session's token, of which only a hash stays here. */
  startSession(userId: string): string {
    const token = randomBytes(32).toString("base64url");
    const session = [hashOf(token), userId, this.clock.now()];
    this.database.run("INSERT INTO sessions VALUES (?, ?, ?)", session);
    return token;
  }

  endSession(token: string): void {
    this.database.run("DELETE FROM sessions WHERE token_hash = ?", [hashOf(token)]);
  }

  avatarOf(userId: string): StoredFile | null {
    const [avatar] = this.database.all(
      "SELECT mime_type AS mimeType, content FROM avatars WHERE user_id = ?",
      [userId],
    );
    return (avatar as StoredFile | undefined) ?? null;
  }

  /** Answers the picture's key. */
  setAvatar(userId: string, { mimeType, content }: StoredFile): string {
    const key = `avatars/${userId}/${randomUUID()}`;
    const avatar = [userId, key, mimeType, content];
    this.database.run("INSERT OR REPLACE INTO avatars VALUES (?, ?, ?, ?)", avatar);
    return key;
  }

  delete(userId: string): void {
    // Sessions and picture go with the row.
    this.database.run("DELETE FROM users WHERE id = ?", [userId]);
    const deleted = [userId, this.clock.now()];
    this.database.run("INSERT OR REPLACE INTO deleted_users VALUES (?, ?)", deleted);
  }

  private find(condition: string, value: string): User | null {
    const [row] = this.database.all(
      `SELECT id, email, key FROM users LEFT JOIN avatars ON user_id = id WHERE ${condition}`,
      [value],
    ) as { id: string; email: string; key: string | null }[];
    return row ? { id: row.id, email: row.email, image: row.key ?? undefined } : null;
  }
}

export function hashOf(secret: string): string {
  return createHash("sha256").update(secret).digest("base64url");
}
