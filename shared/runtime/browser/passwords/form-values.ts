/*
 * Turns a secret and its revealed payload into texts for the field types that a form wants. The
 * shown fields are first gathered by type; each wanted type is then looked up there, next among
 * its substitutes, and last joined or split from related values. One-time codes take a path of
 * their own. A type without a value is left out of the result.
 */
import type { AutofillFieldType, SecretValues } from "../../../types/secret.ts";
import { type SecretRecord, valueText } from "../../control/vault/secret-record.ts";
import { generateTotpCode } from "../../control/vault/totp-code.ts";

export type FormValues = Partial<Record<AutofillFieldType, string>>;

/** What may stand in for a value that a secret does not have. */
const substitutes: Partial<Record<AutofillFieldType, readonly AutofillFieldType[]>> = {
  username: ["email"],
  email: ["username"],
  password: ["current-password", "new-password"],
  "cc-name": ["name"],
};

/** What a secret has for the fields of a form, and nothing else. */
export async function formValuesOf(
  secret: SecretRecord,
  payload: SecretValues,
  wanted: readonly AutofillFieldType[],
): Promise<FormValues> {
  const own = valuesByType(secret, payload);
  const found: FormValues = {};
  for (const type of wanted) {
    const value = type === "otp" ? await currentCode(own) : valueFor(type, own);
    if (value) found[type] = value;
  }
  return found;
}

function valuesByType(secret: SecretRecord, payload: SecretValues): FormValues {
  const values: FormValues = {};
  for (const { key, source, type } of secret.shownFields(payload)) {
    const value = valueText(source === "payload" ? payload : secret.metadata, key);
    // The first field with a text wins its type, so the order of the shown fields matters. Empty
    // texts never get in, which lets the lookups below rely on `??`.
    if (value) values[type] ??= value;
  }
  return values;
}

function valueFor(type: AutofillFieldType, own: FormValues): string | undefined {
  const others = substitutes[type] ?? [];
  return own[type] ?? others.map((other) => own[other]).find(Boolean) ?? combined(type, own);
}

/** Forms ask in one field for what a secret has in two, and the other way round. */
function combined(type: AutofillFieldType, own: FormValues): string | undefined {
  // "Ada King Lovelace" gives "Ada" and "Lovelace"; a single word gives no family name.
  const [firstName, ...names] = own.name?.trim().split(/\s+/) ?? [];
  const [month, year] = own["cc-exp"]?.split(/\D+/) ?? [];
  const both = (one?: string, other?: string, between = " ") =>
    one && other && `${one}${between}${other}`;
  // Month "04" and year "2031" join to "04/31", while "04/2031" splits into "04" and "2031".
  const parts: typeof own = {
    name: both(own["given-name"], own["family-name"]),
    "given-name": firstName,
    "family-name": names.at(-1),
    "cc-exp": both(own["cc-exp-month"], own["cc-exp-year"]?.slice(-2), "/"),
    "cc-exp-month": month,
    "cc-exp-year": year,
  };
  return parts[type];
}

async function currentCode({
  "totp-secret": secret,
  otp,
}: FormValues): Promise<string | undefined> {
  // A stored code counts only without a seed to compute one from.
  return secret ? (await generateTotpCode(secret)).code : otp;
}
