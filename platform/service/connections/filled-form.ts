import type { CredentialField } from "#shared/types/app-definition.ts";
import { Refusal } from "../refusal.ts";
import type { SecretPayload } from "../vault/vault.ts";
import type { AccountIdentity } from "./connected-accounts.ts";

/** What the form asks for, out of what was sent. Nothing is asked outside: "wrong…" is what the service takes for wrong. */
export function readForm(
  fields: readonly CredentialField[],
  values: Record<string, string>,
): SecretPayload {
  const filled = fields.map(({ key, label, required }) => {
    const value = values[key]?.trim() ?? "";
    if (required && !value) throw new Refusal(400, `${label} is missing.`);
    if (value.startsWith("wrong")) throw new Refusal(400, `${label} was not accepted.`);
    return [key, value];
  });
  return Object.fromEntries(filled);
}

/** Names the account by what is no secret. */
export function identityIn(
  title: string,
  fields: readonly CredentialField[],
  values: SecretPayload,
): AccountIdentity {
  const typed = fields.filter(({ options }) => options.length === 0);
  const chosen = fields.filter(({ options }) => options.length > 0);
  const [displayName = title, ...others] = [...typed, ...chosen].flatMap((field) => {
    const value = values[field.key];
    if (!value || field.secret) return [];
    return field.options.find((option) => option.value === value)?.label ?? value;
  });
  return { displayName, descriptor: others.join(" · ") };
}
