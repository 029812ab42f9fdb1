import { attempt } from "../../../attempt.ts";
import type { RuntimeStorage } from "./runtime-storage.ts";

/** The record or list stored under a key; null when there is none, or something unreadable. */
export function readJson(storage: RuntimeStorage, key: string): Record<string, unknown> | null {
  const value = attempt(() => JSON.parse(storage.get(key) ?? "null"));
  return typeof value === "object" ? value : null;
}
