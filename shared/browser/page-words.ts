import type { EngineTabStatus } from "../types/browser-engine.ts";

const passwordParameter = /([?&;][^=&;\s]*(?:pass|pwd)[^=&;\s]*=)[^&;\s"'#)]+/gi;

/** A form can write into an address what was typed for a password. */
export function withoutPasswordParameters(text: string): string {
  return text.replace(passwordParameter, "$1•••");
}

export function placeOf({ title, url, loading }: EngineTabStatus): string {
  const place = `${title ? `"${title}" ` : ""}${url}`;
  return loading ? `${place} (still loading)` : place;
}
