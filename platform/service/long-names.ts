import type { SqlValue } from "#shared/sync/engine.ts";
import { maxNameLength } from "#shared/types/typed-name.ts";
import { Refusal } from "./refusal.ts";

export const nameTooLong = `A name can't have more than ${maxNameLength} characters`;

/** A name that was stored before there was a limit stays. */
export function isTooLong(name: SqlValue | undefined, stored?: SqlValue): boolean {
  return typeof name === "string" && name.length > maxNameLength && name !== stored;
}

/** For all that members name by a route. Every new client loads these names before it shows anything. */
export function refuseLongName(name: string | undefined, stored?: SqlValue): void {
  if (isTooLong(name, stored)) throw new Refusal(400, `${nameTooLong}.`);
}
