import type { AppRuntime } from "../app-runtime.ts";

/** How many texts the user has begun on this device, and neither sent nor saved. They go with a log-out. */
export function countDrafts({ session, unsent }: AppRuntime): number {
  const prefix = unsent.prefixOf(`${session.user?.id}`);
  // What is in the outbox was sent, and `sendWaitingWork` counts it.
  const isDraft = (key: string) => !key.startsWith(`${prefix}outbox:`) && unsent.read(key) !== "";
  return unsent.keys(prefix).filter(isDraft).length;
}
