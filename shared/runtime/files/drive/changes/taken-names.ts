import { t } from "@lingui/core/macro";
import { joinList } from "../../../../locale/lists.ts";

/** A toast has no room for more. */
const MAX_NAMES = 3;

export function takenText(names: readonly string[]): string {
  const list = quoted(names);
  if (names.length === 1) return t`${list} already exists in this location`;
  return t`These already exist in this location: ${list}`;
}

export function quoted(names: readonly string[]): string {
  const shown = names.slice(0, MAX_NAMES).map((name) => t`"${name}"`);
  return joinList(names.length > MAX_NAMES ? [...shown, "…"] : shown);
}
