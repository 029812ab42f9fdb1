import type { AppRuntime } from "../../app-runtime.ts";

/** Where a window tells the others of its user that their local data has been cleared. */
export function dataClearedKey({ env, session }: Pick<AppRuntime, "env" | "session">): string {
  return `tovane:${env}:u:${session.user?.id}:cleared`;
}
