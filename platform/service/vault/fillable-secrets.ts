import type { Row } from "#shared/sync/schema.ts";
import {
  type AutofillFieldType,
  type FillableSecret,
  parseSecretFields,
  type SecretFieldSource,
  type SecretValues,
} from "#shared/types/secret.ts";
import type { SecretParts } from "./remove-secrets.ts";

/** No form asks for these by themselves. */
const loose: readonly AutofillFieldType[] = ["url", "text", "note", "date", "secret"];

/** What a browser proposes to its user in the forms of web pages: all logins, and cards, addresses and the like. */
export function fillableSecrets(
  { database, vault }: Pick<SecretParts, "database" | "vault">,
  spaceId: string,
): FillableSecret[] {
  const sql = `SELECT id, type, name, fields, metadata FROM secrets
    WHERE space_id = ? AND type IN ('login', 'custom')`;
  const rows = database.all(sql, [spaceId]) as Row<"secrets">[];
  const payloads = vault.readAll(rows.map(({ id }) => id));
  return rows.flatMap((row) => {
    const fields = parseSecretFields(row.fields) ?? [];
    const isForForms = row.type === "login" || fields.some(({ type }) => !loose.includes(type));
    if (!isForForms) return [];
    const values: Record<SecretFieldSource, SecretValues | undefined> = {
      payload: payloads.get(row.id),
      metadata: JSON.parse(row.metadata ?? "{}"),
    };
    const filled = fields.flatMap(({ key, source, type }) => {
      const value = String(values[source]?.[key] ?? "").trim();
      return value ? [{ type, value }] : [];
    });
    const firstOf = (wanted: AutofillFieldType) =>
      filled.find(({ type }) => type === wanted)?.value;
    return {
      id: row.id,
      name: row.name ?? "",
      urls: filled.filter(({ type }) => type === "url").map(({ value }) => value),
      identifier:
        firstOf("username") ??
        firstOf("cc-number")?.replace(/\D/g, "").slice(-4) ??
        firstOf("email") ??
        null,
      types: [...new Set(filled.map(({ type }) => type))],
    };
  });
}
