import { isRecord, parseJson } from "../json.ts";

export const secretKinds = [
  "string",
  "login",
  "api_key",
  "oauth",
  "custom",
  "app_credential",
] as const;

/** What a secret is for. The last one is the connection of an installed app. */
export type SecretKind = (typeof secretKinds)[number];

export const secretBodyModes = ["string", "json", "fields"] as const;

/** The shape of a payload: a text in `value`, any record, or a text for each field. */
export type SecretBodyMode = (typeof secretBodyModes)[number];

export const secretFieldSources = ["payload", "metadata"] as const;

/** "payload" is encrypted, and fetched on demand. "metadata" is plain, and on the devices of all members. */
export type SecretFieldSource = (typeof secretFieldSources)[number];

export const autofillFieldTypes = [
  "username",
  "email",
  "password",
  "current-password",
  "new-password",
  "otp",
  "totp-secret",
  "name",
  "given-name",
  "family-name",
  "phone",
  "birthday",
  "organization",
  "street",
  "street-2",
  "city",
  "region",
  "postal-code",
  "country",
  "cc-name",
  "cc-number",
  "cc-exp",
  "cc-exp-month",
  "cc-exp-year",
  "cc-csc",
  "url",
  "text",
  "note",
  "date",
  "secret",
] as const;

/** What a field holds; by it a login finds the inputs of a web page. */
export type AutofillFieldType = (typeof autofillFieldTypes)[number];

/** Describes a value, which lies in the payload or the metadata under the same key. */
export interface SecretField {
  key: string;
  source: SecretFieldSource;
  type: AutofillFieldType;
}

/** The values of a secret, by the keys of its fields. */
export type SecretValues = Record<string, unknown>;

/** What a secret can fill into the forms of web pages. */
export interface FillableSecret {
  id: string;
  name: string;
  /** The pages that it is for. */
  urls: string[];
  /** A user name or an address of mail, or the last four digits of a card. */
  identifier: string | null;
  /** The fields that have a value. */
  types: AutofillFieldType[];
}

/** Where a secret lies: in an environment of a collection, in a collection, or in none. */
export interface SecretScope {
  collectionId: string | null;
  environmentId: string | null;
}

/** A collection, or an environment in one. */
export interface GroupPlace {
  id: string;
  collectionId?: string;
}

export interface GroupNames {
  name: string;
  /** Without one the service makes it from the name of a new group, and leaves that of an old one. */
  slug?: string;
}

function isAutofillFieldType(value: unknown): value is AutofillFieldType {
  return (autofillFieldTypes as readonly unknown[]).includes(value);
}

/** The fields that a JSON text lists; undefined when one of them is none. */
export function parseSecretFields(text: unknown): SecretField[] | undefined {
  const fields = parseJson(text);
  return Array.isArray(fields) && fields.every(isSecretField) ? fields : undefined;
}

function isSecretField(value: unknown): value is SecretField {
  return (
    isRecord(value) &&
    typeof value.key === "string" &&
    (secretFieldSources as readonly unknown[]).includes(value.source) &&
    isAutofillFieldType(value.type)
  );
}
