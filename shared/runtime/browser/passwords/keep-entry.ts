import type { AutofillFieldType, SecretField, SecretValues } from "../../../types/secret.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { newSecretField } from "../../control/vault/field-types.ts";
import type { Outcome } from "../../control/vault/outcome.ts";
import { valueText } from "../../control/vault/secret-record.ts";
import { vaultOf } from "../../control/vault/vault-store.ts";
import { readSecret } from "./read-secret.ts";
import { nameOfEntry, type SentEntry } from "./sent-entry.ts";

/** The password before. Its type is for no form, so forms get the new one. */
const earlierPassword: SecretField = { key: "earlier_password", source: "payload", type: "secret" };

/** What is written of a secret: its values lie in two places. */
interface Written {
  fields: SecretField[];
  payload: SecretValues;
  metadata: SecretValues;
}

export function keepNewEntry(runtime: AppRuntime, entry: SentEntry): Promise<Outcome<string>> {
  const { identifier, kind, origin, values } = entry;
  const empty: Written = { fields: [], payload: {}, metadata: {} };
  const ofLogin = kind === "login" ? { url: origin, username: identifier } : {};
  const written = withValues(empty, { ...ofLogin, ...values });
  const type = kind === "login" ? "login" : "custom";
  return vaultOf(runtime).createSecret({ type, name: nameOfEntry(entry), ...written });
}

/** Reads the secret first, since a write takes the place of all its values. */
export async function changeEntry(
  runtime: AppRuntime,
  secretId: string,
  { values }: SentEntry,
): Promise<Outcome> {
  const { secret, payload } = await readSecret(runtime, secretId);
  const fields = [...secret.shownFields(payload)];
  const known = withEarlier({ fields, payload, metadata: secret.metadata ?? {} }, values.password);
  const { metadata, ...written } = withValues(known, values);
  return vaultOf(runtime).updateSecret(secretId, {
    ...written,
    ...(secret.metadata && { metadata }),
  });
}

/** Which login a form is for is guessed, and the password that it replaces may still be the right one elsewhere. */
function withEarlier(known: Written, password?: string): Written {
  const field = known.fields.find(({ type }) => isFor(type, "password"));
  const earlier = field ? valueText(known[field.source], field.key) : "";
  if (!password || !earlier || earlier === password) return known;
  const { key } = earlierPassword;
  const others = known.fields.filter((each) => each.key !== key);
  return {
    ...known,
    fields: [...others, earlierPassword],
    payload: { ...known.payload, [key]: earlier },
  };
}

/** Each value goes where the secret has one of its type, or into a new field. */
function withValues(known: Written, values: Partial<Record<AutofillFieldType, string>>): Written {
  const written = { ...known, payload: { ...known.payload }, metadata: { ...known.metadata } };
  for (const [name, value] of Object.entries(values)) {
    if (!value) continue;
    const type = name as AutofillFieldType;
    let field = written.fields.find((each) => isFor(each.type, type));
    if (!field) {
      const keys = written.fields.map(({ key }) => key);
      const { key, source } = newSecretField(type, keys);
      field = { key, source, type };
      written.fields = [...written.fields, field];
    }
    written[field.source][field.key] = value;
  }
  return written;
}

function isFor(own: AutofillFieldType, sent: AutofillFieldType): boolean {
  if (sent === "username") return own === "username" || own === "email";
  return own === sent || (sent === "password" && own === "current-password");
}
