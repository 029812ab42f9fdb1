import { t } from "@lingui/core/macro";
import type { AutofillFieldType } from "../../../types/secret.ts";
import type { SentForm } from "../page-scripts/watch-fields.ts";
import type { FormValues } from "./form-values.ts";
import { type Site, siteOf } from "./site-of.ts";

export type EntryKind = "login" | "card" | "entry";

/** What the user has sent by a form, as the vault would keep it. */
export interface SentEntry {
  kind: EntryKind;
  site: Site;
  origin: string;
  values: FormValues;
  /** The form has changed a password. */
  isChange: boolean;
  /** The one that has gone, if it was asked for. */
  oldPassword?: string;
  /** The user has never seen the password. */
  isSuggested?: boolean;
  identifier?: string;
  /** By which name somebody has last signed in with the old password. Others may have the same one. */
  owner?: string;
  /** Where it was sent. Each space has a vault of its own. */
  spaceId?: string | null;
}

const accountTypes: readonly AutofillFieldType[] = ["username", "email", "password"];

/** Null for a form that holds nothing to keep. `identifier` says whose its password is. */
export function entryIn(
  { url, values: sent, isSuggested }: SentForm,
  identifier?: string,
): SentEntry | null {
  const site = siteOf(url);
  if (!site) return null;
  const place = { site, origin: new URL(url).origin };
  const password = sent["new-password"] ?? sent.password;
  if (password) {
    const oldPassword = sent["new-password"] && sent.password;
    // Who is new there has given a name.
    const isChange = Boolean(oldPassword || (sent["new-password"] && !identifier));
    // A form for a change may name its user in another way than the one for signing in.
    const values = isChange ? { password } : { username: identifier, password };
    const login = { ...place, kind: "login", values, identifier } as const;
    return { ...login, isChange, oldPassword, isSuggested };
  }
  const others = Object.entries(sent).filter(
    ([type]) => !accountTypes.includes(type as AutofillFieldType),
  );
  const values: FormValues = Object.fromEntries(others);
  const card = sent["cc-number"]?.replace(/\D/g, "");
  if (!site.isSafe || !(card || sent.street)) return null;
  const kind = card ? "card" : "entry";
  const whose = card ? maskedCard(card) : (sent.name ?? sent.street);
  return { ...place, kind, values, isChange: false, identifier: whose };
}

function maskedCard(number: string): string {
  return `•••• ${number.slice(-4)}`;
}

/** What the vault calls it at first. */
export function nameOfEntry({ kind, site, identifier }: SentEntry): string {
  if (kind === "login" || !identifier) return site.host;
  return kind === "card" ? t`Card ${identifier}` : identifier;
}
