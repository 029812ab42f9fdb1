/*
 * Builds short notices about items through the `t` macro, so each is translated at the moment of
 * the call.
 */
import { t } from "@lingui/core/macro";

export function itemsRemovedMessage(count: number): string {
  return t`${count} item(s) removed`;
}

export function deletedItemMessage(name: string): string {
  return t`Deleted "${name}"`;
}

export function restoredItemMessage(name: string): string {
  return t`Restored "${name}"`;
}

export function alreadyExistsMessage(name: string): string {
  return t`"${name}" already exists`;
}
