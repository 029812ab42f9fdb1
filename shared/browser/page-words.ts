import type { EngineTabStatus } from "../types/browser-engine.ts";

const passwordParameter = /([?&;][^=&;\s]*(?:pass|pwd)[^=&;\s]*=)[^&;\s"'#)]+/gi;

/** A form can write into an address what was typed for a password. */
export function withoutPasswordParameters(text: string): string {
  return text.replace(passwordParameter, "$1•••");
}

export function placeOf({ title, url, loading, failure }: EngineTabStatus): string {
  if (failure) return `${failure.url}, which has not opened: ${failure.message}.`;
  const place = `${title ? `"${title}" ` : ""}${url}`;
  return loading ? `${place} (still loading)` : place;
}

/** What a model can do about an address that does not open, by the name of the reason. */
export function wayAfter(failure: string): string {
  if (/ERR_(CERT|SSL)_/.test(failure))
    return "The site can't prove who it is. Tell the user, and enter nothing there.";
  if (failure.includes("ERR_INVALID_AUTH_CREDENTIALS"))
    return "The site asks for a name and password, in a dialog that only the user can answer. Tell them.";
  if (failure.includes("ERR_BLOCKED_BY_CLIENT"))
    return "It is known for fraud, or an extension of the user's refuses it. Leave it alone, and tell the user.";
  return "Check the address, or try again later.";
}
