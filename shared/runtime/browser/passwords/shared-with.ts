import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../app-runtime.ts";
import { membersOf } from "../../session/members/space-members.ts";

/** What to know before logins go into the vault of the open space. Null for who is alone there. */
export function sharedWith(runtime: AppRuntime): string | null {
  if (membersOf(runtime).members.length < 2) return null;
  const space = runtime.space.currentSpace?.name ?? "";
  return t`All members of ${space} can use and read these.`;
}
