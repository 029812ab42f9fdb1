import { msg, t } from "@lingui/core/macro";
import { ownValue } from "../../../json.ts";
import { type MessageDescriptor, translate } from "../../../locale/i18n.ts";
import {
  type AutofillFieldType,
  type SecretBodyMode,
  type SecretField,
  type SecretKind,
  secretBodyModes,
  secretKinds,
} from "../../../types/secret.ts";
import { humanizeFieldKey, type TemplateField, templateField } from "./field-types.ts";

const labels: Record<SecretKind, MessageDescriptor> = {
  string: msg`String`,
  login: msg`Login`,
  api_key: msg`API key`,
  oauth: msg`OAuth`,
  custom: msg`Custom`,
  app_credential: msg`Connection`,
};

/** In the order in which a menu offers them: what most secrets have comes first. */
const addableTypes: readonly AutofillFieldType[] = [
  "username",
  "email",
  "password",
  "otp",
  "totp-secret",
  "url",
  "text",
  "note",
  "date",
  "secret",
  "phone",
  "organization",
  "name",
  "given-name",
  "family-name",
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
  "current-password",
  "new-password",
];

const presetFields: Record<SecretKind, () => TemplateField[]> = {
  string: () => [
    templateField("text", {
      key: "value",
      label: t`Value`,
      placeholder: t`sk-…, postgres://user:password@host/database, etc.`,
    }),
  ],
  login: () => [
    templateField("url", { label: t`Website URL` }),
    templateField("username", { label: t`Username or email`, placeholder: "anna@example.com" }),
    templateField("password"),
    templateField("totp-secret", { label: t`TOTP secret (optional)` }),
  ],
  api_key: () => [
    templateField("secret", { key: "api_key", label: t`API key`, placeholder: "sk-..." }),
  ],
  oauth: () => [
    templateField("secret", {
      key: "access_token",
      label: t`Access token`,
      placeholder: "eyJhbGciOi...",
    }),
    templateField("secret", {
      key: "refresh_token",
      label: t`Refresh token (optional)`,
      placeholder: "rt_...",
    }),
  ],
  custom: () => [],
  app_credential: () => {
    const source = "metadata";
    return [
      templateField("text", {
        key: "provider",
        source,
        label: t`Provider`,
        placeholder: "calendar",
      }),
      templateField("text", {
        key: "account",
        source,
        label: t`Account`,
        placeholder: "anna@example.com",
      }),
      templateField("text", {
        key: "status",
        source,
        label: t`Status`,
        placeholder: t`connected`,
      }),
    ];
  },
};

/** The kinds that a user can make, under the names by which a form offers them. */
export function secretTemplates(): { key: SecretKind; label: string }[] {
  return secretKinds
    .filter((kind) => kind !== "app_credential")
    .map((key) => ({
      key,
      label: key === "string" ? t`Text` : secretKindLabel(key),
    }));
}

/** The fields with which a secret of this kind begins. */
export function presetFieldsOf(kind: SecretKind): TemplateField[] {
  return presetFields[kind]();
}

/** Nobody but its connector changes a connection. */
export function addableFieldTypes(kind: SecretKind): readonly AutofillFieldType[] {
  return kind === "app_credential" ? [] : addableTypes;
}

/** A text to which fields were added is no longer one text. */
export function bodyModeOfNew(
  kind: SecretKind,
  fields: readonly SecretField[] = [],
): SecretBodyMode {
  return kind === "string" && fields.every(({ key }) => key === "value") ? "string" : "fields";
}

/** The service may know kinds that we have no word for. */
export function secretKindLabel(kind: string, service?: string | null): string {
  if (service === "database") return t`Database credential`;
  const label = ownValue(labels, kind);
  return label ? translate(label) : humanizeFieldKey(kind);
}

export function normalizeSecretKind(value: unknown): SecretKind {
  return secretKinds.find((kind) => kind === value) ?? "custom";
}

export function normalizeSecretBodyMode(value: unknown): SecretBodyMode {
  return secretBodyModes.find((mode) => mode === value) ?? "fields";
}
