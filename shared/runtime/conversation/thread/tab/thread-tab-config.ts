/*
 * Builds the config of a thread's tab, turning a null title into undefined.
 */
import type { ThreadTabConfig } from "../../../../types/tab-config.ts";

export function threadTabConfig(threadId: string, title?: string | null): ThreadTabConfig {
  return { type: "thread", threadId, title: title ?? undefined };
}
