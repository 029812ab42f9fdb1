/*
 * Words the message for names that are taken, singular or plural by their count.
 */
import { t } from "@lingui/core/macro";
import { joinList } from "../../../../locale/lists.ts";

/** A toast has no room for more. */
const maxNames = 3;

export function takenText(names: readonly string[]): string {
  const list = quoted(names);
  if (names.length === 1) return t`${list} already exists in this location`;
  return t`These already exist in this location: ${list}`;
}

export function quoted(names: readonly string[]): string {
  const shown = names.slice(0, maxNames).map((name) => t`"${name}"`);
  // Four names give three in quotes and then the ellipsis, while exactly three stand alone.
  return joinList(names.length > maxNames ? [...shown, "…"] : shown);
}
