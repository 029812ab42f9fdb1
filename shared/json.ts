import { attempt } from "./attempt.ts";

/** Whether a value is what JSON calls an object; a list is none. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function textOf(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

export function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

export function recordOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

/** What a JSON text holds; undefined when there is no text, or an unreadable one. */
export function parseJson(text: unknown): unknown {
  return typeof text === "string" ? attempt(() => JSON.parse(text)) : undefined;
}

/** The record that a JSON text holds; null for anything else. */
export function parseRecord(text: unknown): Record<string, unknown> | null {
  const value = parseJson(text);
  return isRecord(value) ? value : null;
}

/** A table's entry for a key from outside, which may be "constructor" as well as any other. */
export function ownValue<Table extends object>(
  table: Table,
  key: string,
): Table[keyof Table] | undefined {
  return Object.hasOwn(table, key) ? table[key as keyof Table] : undefined;
}

/** The new value, in which whatever is equal to a part of the old one is that very part: its readers can rest. */
export function keepEqualParts<Value>(before: unknown, now: Value): Value {
  if (Object.is(before, now)) return now;
  if (!isCollection(before) || !isCollection(now)) return now;
  if (Array.isArray(before) !== Array.isArray(now)) return now;
  const entries = Object.entries(now).map(
    ([key, value]) => [key, keepEqualParts(before[key], value)] as const,
  );
  const isSame =
    entries.length === Object.keys(before).length &&
    entries.every(([key, value]) => Object.hasOwn(before, key) && Object.is(value, before[key]));
  if (isSame) return before as Value;
  return (
    Array.isArray(now) ? entries.map(([, value]) => value) : Object.fromEntries(entries)
  ) as Value;
}

function isCollection(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null;
}
