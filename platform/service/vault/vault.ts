import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { replaceFile } from "#shared/device/flushed-files.ts";
import type { SecretValues } from "#shared/types/secret.ts";
import type { Database } from "../database.ts";
import { Refusal } from "../refusal.ts";

/** What a secret with fields holds, by their keys. */
export type SecretPayload = Record<string, string>;

const algorithm = "aes-256-gcm";
const keyBytes = 32;
const nonceBytes = 12;
const tagBytes = 16;

/**
 * The values of secrets, encrypted. What members see of a secret is its row in `secrets`; whoever has only the
 * database learns no value, since the key lies beside it.
 */
export class Vault {
  constructor(
    private readonly database: Database,
    private readonly dataFolder: string,
  ) {}

  /** Null when there is none, or when it was written with another key. */
  read(secretId: string): SecretValues | null {
    return this.readAll([secretId]).get(secretId) ?? null;
  }

  /** By the ids of the secrets, without those of which nothing can be read. */
  readAll(secretIds: readonly string[]): Map<string, SecretValues> {
    const sql = `SELECT secret_id, value FROM secret_values
      WHERE secret_id IN (SELECT value FROM json_each(?))`;
    const key = this.storedKey();
    const payloads = new Map<string, SecretValues>();
    if (!key) return payloads;
    for (const { secret_id, value } of this.database.all(sql, [JSON.stringify(secretIds)])) {
      const id = String(secret_id);
      try {
        payloads.set(id, decrypt(key, id, value as Uint8Array));
      } catch {
        // It was written with another key.
      }
    }
    return payloads;
  }

  /** Refused when the key is missing though there are values: they would be lost with a new one. */
  write(secretId: string, payload: SecretValues): void {
    const value = encrypt(this.requireKey() ?? this.makeKey(), secretId, payload);
    // Replacing the row would take along what hangs on it.
    const sql = `INSERT INTO secret_values VALUES (?, ?)
      ON CONFLICT (secret_id) DO UPDATE SET value = excluded.value`;
    this.database.run(sql, [secretId, value]);
  }

  remove(secretId: string): void {
    this.database.run("DELETE FROM secret_values WHERE secret_id = ?", [secretId]);
  }

  /** Null as long as the first value is still to come. */
  requireKey(): Buffer | null {
    const key = this.storedKey();
    if (key || this.database.all("SELECT 1 FROM secret_values LIMIT 1").length === 0) return key;
    throw new Refusal(503, "The vault is closed: the service's data folder has no vault.key.");
  }

  private get keyFile() {
    return join(this.dataFolder, "vault.key");
  }

  private storedKey(): Buffer | null {
    return existsSync(this.keyFile) ? readFileSync(this.keyFile) : null;
  }

  /** It is there whole or not at all: with half a key no secret could be written ever again. */
  private makeKey(): Buffer {
    const key = randomBytes(keyBytes);
    replaceFile(this.keyFile, key, { mode: 0o600 });
    return key;
  }
}

/** A value that is moved to another secret can't be read there. */
function encrypt(key: Buffer, secretId: string, payload: SecretValues): Buffer {
  const nonce = randomBytes(nonceBytes);
  const cipher = createCipheriv(algorithm, key, nonce).setAAD(Buffer.from(secretId));
  const text = [cipher.update(JSON.stringify(payload), "utf8"), cipher.final()];
  return Buffer.concat([nonce, cipher.getAuthTag(), ...text]);
}

function decrypt(key: Buffer, secretId: string, value: Uint8Array): SecretValues {
  const bytes = Buffer.from(value);
  const textAt = nonceBytes + tagBytes;
  const decipher = createDecipheriv(algorithm, key, bytes.subarray(0, nonceBytes))
    .setAAD(Buffer.from(secretId))
    .setAuthTag(bytes.subarray(nonceBytes, textAt));
  const text = [decipher.update(bytes.subarray(textAt)), decipher.final()];
  return JSON.parse(Buffer.concat(text).toString("utf8"));
}
