import { attempt } from "./attempt.ts";

/** Whether a value is what JSON calls an object; a list is none. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** The record that a JSON text holds; null for anything else. */
export function parseRecord(text: unknown): Record<string, unknown> | null {
  const value: unknown = typeof text === "string" ? attempt(() => JSON.parse(text)) : null;
  return isRecord(value) ? value : null;
}
