import { msg } from "@lingui/core/macro";
import { type MessageDescriptor, translate } from "../../../locale/i18n.ts";
import type { AutofillFieldType, SecretField, SecretFieldSource } from "../../../types/secret.ts";

export type VaultFieldCategory = "account" | "identity" | "address" | "payment" | "generic";

export interface VaultFieldType {
  label: string;
  /** An example of a value. */
  placeholder: string;
  category: VaultFieldCategory;
  defaultKey: string;
  defaultSource: SecretFieldSource;
}

/** A field before anything is typed into it. */
export interface TemplateField extends SecretField {
  label: string;
  placeholder: string;
}

/** A field with its value, in a form. */
export interface SecretFieldInput extends SecretField {
  value: string;
}

/** The same in every language when it is no message. */
type Text = MessageDescriptor | string;

type Row = [category: VaultFieldCategory, label: Text, placeholder: Text, isPlain?: "plain"];

const bullets = "•".repeat(8);

const fieldTypes: Record<AutofillFieldType, Row> = {
  username: ["account", msg`Username`, msg`username`],
  email: ["account", msg`Email`, "anna@example.com"],
  password: ["account", msg`Password`, bullets],
  "current-password": ["account", msg`Current password`, msg`Current password`],
  "new-password": ["account", msg`New password`, msg`New password`],
  otp: ["account", msg`One-time code`, "123456"],
  "totp-secret": ["account", msg`TOTP secret`, msg`Base32 secret for 2FA`],
  name: ["identity", msg`Name`, msg`Anna Berg`],
  "given-name": ["identity", msg`First name`, msg`Anna`],
  "family-name": ["identity", msg`Last name`, msg`Berg`],
  phone: ["identity", msg`Phone`, "+1 555 010 0199"],
  birthday: ["identity", msg`Birthday`, "1990-01-01", "plain"],
  organization: ["identity", msg`Organization`, "Tovane"],
  street: ["address", msg`Street`, msg`12 Main Street`, "plain"],
  "street-2": ["address", msg`Street 2`, msg`Apartment 4`, "plain"],
  city: ["address", msg`City`, msg`Springfield`, "plain"],
  region: ["address", msg`Region`, msg`Illinois`, "plain"],
  "postal-code": ["address", msg`Postal code`, "62701", "plain"],
  country: ["address", msg`Country`, msg`United States`, "plain"],
  "cc-name": ["payment", msg`Cardholder name`, msg`Anna Berg`],
  "cc-number": ["payment", msg`Card number`, "1234 5678 9012 3456"],
  "cc-exp": ["payment", msg`Expiry`, "08/29"],
  "cc-exp-month": ["payment", msg`Expiry month`, "08"],
  "cc-exp-year": ["payment", msg`Expiry year`, "2029"],
  "cc-csc": ["payment", msg`Security code`, "123"],
  url: ["generic", "URL", "https://example.com"],
  text: ["generic", msg`Text`, msg`Value`],
  note: ["generic", msg`Note`, msg`Notes`],
  date: ["generic", msg`Date`, "2026-04-22", "plain"],
  secret: ["generic", msg`Secret`, msg`Sensitive value`],
};

const sensitiveTypes: ReadonlySet<AutofillFieldType> = new Set([
  "password",
  "current-password",
  "new-password",
  "totp-secret",
  "cc-number",
  "cc-csc",
  "secret",
]);

export function vaultFieldType(type: AutofillFieldType): VaultFieldType {
  const [category, label, placeholder, isPlain] = fieldTypes[type];
  return {
    label: textIn(label),
    placeholder: textIn(placeholder),
    category,
    defaultKey: defaultKeyOf(type),
    defaultSource: isPlain ? "metadata" : "payload",
  };
}

/** What the user may call it without a word of their own. */
export function templateField(
  type: AutofillFieldType,
  changes: Partial<TemplateField> = {},
): TemplateField {
  const { label, placeholder, defaultKey, defaultSource } = vaultFieldType(type);
  return { type, key: defaultKey, source: defaultSource, label, placeholder, ...changes };
}

/** A field to add to a form that has these keys already. */
export function newSecretField(
  type: AutofillFieldType,
  takenKeys: Iterable<string>,
  changes: Partial<Omit<SecretFieldInput, "type">> = {},
): SecretFieldInput {
  const source = vaultFieldType(type).defaultSource;
  return { type, key: uniqueFieldKey(type, takenKeys), source, value: "", ...changes };
}

/** The key of the type, with a number when it is taken. */
export function uniqueFieldKey(type: AutofillFieldType, takenKeys: Iterable<string>): string {
  const taken = new Set(Array.from(takenKeys, (key) => key.toLowerCase()));
  const wished = defaultKeyOf(type);
  let key = wished;
  for (let number = 2; taken.has(key); number++) key = `${wished}_${number}`;
  return key;
}

function isSensitiveSecretField({ source, type }: Omit<SecretField, "key">): boolean {
  return source === "payload" && sensitiveTypes.has(type);
}

/** Its value needs no hiding. */
export function isPlainShownSecretField(field: SecretField): boolean {
  return !isSensitiveSecretField(field) || field.type === "url" || isUrlFieldKey(field.key);
}

function isUrlFieldKey(key: string): boolean {
  return /^url(_\d+)?$/.test(key);
}

/** "apiKey" and "api_key" become "Api Key". */
export function humanizeFieldKey(key: string): string {
  return key
    .replace(/(\p{Ll})(\p{Lu})/gu, "$1 $2")
    .replaceAll("_", " ")
    .replace(/(?<!\S)\S/g, (letter) => letter.toUpperCase());
}

function defaultKeyOf(type: AutofillFieldType): string {
  if (type === "given-name") return "first_name";
  if (type === "family-name") return "last_name";
  return type.replaceAll("-", "_");
}

function textIn(text: Text): string {
  return typeof text === "string" ? text : translate(text);
}
