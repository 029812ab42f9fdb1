import type { AutofillFieldType } from "../../../types/secret.ts";
import { vaultFieldType } from "../../control/vault/field-types.ts";
import { generatePassword } from "../../control/vault/generate-password.ts";
import type { AskingField } from "../page-scripts/watch-fields.ts";
import type { FittingSecret, SecretIndex } from "./fillable-secrets.ts";
import type { Site } from "./site-of.ts";

export interface ProposedSecret {
  id: string;
  name: string;
  identifier?: string;
}

/** What the list under a field offers. */
export interface Proposals {
  matches: readonly ProposedSecret[];
  suggestedPassword?: string;
}

export function proposalsFor(
  { type, types, newPassword }: Pick<AskingField, "newPassword" | "type" | "types">,
  page: Site,
  secrets: SecretIndex,
): Proposals {
  if (type === "new-password") {
    const { length, sign } = newPassword ?? {};
    return { matches: [], suggestedPassword: generatePassword({ length, symbols: sign }) };
  }
  const fitting = isForAccount(type, types)
    ? secrets.loginsFor(page).filter((login) => hasAnyOf(login, accountTypes(type, types)))
    : secrets.othersFor(page, type.startsWith("cc-") ? "cc-number" : type);
  return { matches: fitting.map((secret) => describe(secret, page)) };
}

/** What a chosen secret gives to the form. Who fills in a name means no password, and the page may hide a field for one. */
export function typesGiven({
  type,
  types,
}: Pick<AskingField, "type" | "types">): AutofillFieldType[] {
  if (isForAccount(type, types)) return types;
  const isName = (each: AutofillFieldType) => each === "username" || each === "email";
  return types.filter((each) => isName(each) || vaultFieldType(each).category !== "account");
}

/** An address of mail belongs to a login, unless the form also asks where the user lives. */
function isForAccount(type: AutofillFieldType, types: readonly AutofillFieldType[]): boolean {
  if (type !== "email") return vaultFieldType(type).category === "account";
  const isOfPerson = (each: AutofillFieldType) => vaultFieldType(each).category !== "account";
  return types.includes("password") || !types.some(isOfPerson);
}

function accountTypes(
  type: AutofillFieldType,
  types: readonly AutofillFieldType[],
): AutofillFieldType[] {
  if (type === "otp") return ["totp-secret", "otp"];
  // Who is new there has no login yet.
  const isNew = types.includes("new-password") && !types.includes("password");
  return isNew ? [] : ["username", "email", "password"];
}

function hasAnyOf(secret: FittingSecret, types: readonly AutofillFieldType[]): boolean {
  return types.some((type) => secret.types.includes(type));
}

function describe(
  { id, name, identifier, types, host }: FittingSecret,
  page: Site,
): ProposedSecret {
  const isCard = types.includes("cc-number") && /^\d{4}$/.test(identifier ?? "");
  const whose = isCard ? `•••• ${identifier}` : identifier;
  const isElsewhere = host !== null && host !== page.host && host !== name;
  const texts = [whose, isElsewhere && host].filter(Boolean);
  return { id, name, ...(texts.length > 0 && { identifier: texts.join(" · ") }) };
}
