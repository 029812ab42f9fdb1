import { isRecord, listOf, textOf } from "../../../../json.ts";
import { nonBlankField } from "../../../../tools/tool-input.ts";
import type { JsonRecord } from "../../../../types/chat.ts";
import { HealthError } from "./health-error.ts";

// A required field that is wrong fails with words for the agent; an optional one is left out.

const buckets = ["hour", "day", "week", "month"];
const operations = ["sum", "avg", "min", "max", "count"];

export function requireStringList(value: unknown, label: string): string[] {
  const texts = requireList(value, label).filter(
    (item): item is string => typeof item === "string" && item.trim() !== "",
  );
  if (texts.length === 0) throw new Error(`${label} must include at least one string`);
  return texts;
}

export function optionalStringList(value: unknown): string[] | undefined {
  return value === undefined || value === null ? undefined : requireStringList(value, "list");
}

export function requireNonBlankString(record: JsonRecord, key: string, label = key): string {
  const text = nonBlankField(record, key);
  if (text === undefined) throw new Error(`${label} is required`);
  return text;
}

export function pageOf(input: JsonRecord) {
  return { limit: finiteNumber(input.limit), cursor: nonBlankField(input, "cursor") };
}

/** What the queries for samples, workouts and sleep have in common. */
export function rangeQuery(input: JsonRecord) {
  return {
    range: requireRange(input.range),
    ...pageOf(input),
    order: oneOf(input.order, ["asc", "desc"]),
    sources: optionalStringList(input.sources),
  };
}

export function aggregateQuery(input: JsonRecord) {
  const ops = listOf(input.ops).filter((op) => oneOf(op, operations));
  return {
    range: requireRange(input.range),
    bucket: oneOf(input.bucket, buckets) ?? "day",
    ops: ops.length > 0 ? ops : ["sum"],
    timezone: nonBlankField(input, "timezone"),
    weekStartsOn: oneOf(input.weekStartsOn, [0, 1] as const),
    sources: optionalStringList(input.sources),
  };
}

export function validateSampleEntries(value: unknown) {
  const entries = mapEntries(value, "entries", (entry, label) => {
    const { marker, start } = entry;
    if (typeof marker !== "string" || typeof start !== "string") {
      throw new Error(`${label}.marker and start are required`);
    }
    const sample = sampleFields(entry);
    if (sample.value === undefined) throw new Error(`${label}.value is required`);
    return { marker, ...sample, ...clientIdentity(entry) };
  });
  if (entries.length === 0) throw new Error("entries must include at least one item");
  return entries;
}

export function validateWorkout(value: unknown) {
  const workout = requireObject(value, "workout");
  const { activityType, start, end } = workout;
  const hasType = typeof activityType === "string" || typeof activityType === "number";
  if (!hasType || typeof start !== "string" || typeof end !== "string") {
    throw new Error("workout.activityType, start, and end are required");
  }
  return {
    activityType,
    start,
    end,
    title: textOf(workout.title),
    notes: textOf(workout.notes),
    totals: optionalObject(workout.totals),
    ...clientIdentity(workout),
    meta: optionalObject(workout.meta),
  };
}

export function validateRecordUpdates(value: unknown) {
  return mapEntries(value, "entries", (entry, label) => ({
    ...recordIdentity(entry, label),
    ...sampleFields(entry),
  }));
}

export function validateDeleteRecords(value: unknown) {
  return mapEntries(value, "records", recordIdentity);
}

function mapEntries<Entry>(
  value: unknown,
  name: string,
  read: (entry: JsonRecord, label: string) => Entry,
): Entry[] {
  return requireList(value, name).map((entry, index) => {
    const label = `${name}[${index}]`;
    return read(requireObject(entry, label), label);
  });
}

function recordIdentity(entry: JsonRecord, label: string) {
  return {
    marker: requireNonBlankString(entry, "marker", `${label}.marker`),
    id: requireNonBlankString(entry, "id", `${label}.id`),
    ...clientIdentity(entry),
  };
}

function clientIdentity(entry: JsonRecord) {
  return {
    clientRecordId: textOf(entry.clientRecordId),
    clientRecordVersion: finiteNumber(entry.clientRecordVersion),
  };
}

function sampleFields({ value, unit, start, end, meta }: JsonRecord) {
  return {
    value: sampleValue(value),
    unit: textOf(unit),
    start: textOf(start),
    end: textOf(end),
    meta: optionalObject(meta),
  };
}

function sampleValue(value: unknown): unknown {
  if (["number", "string", "boolean"].includes(typeof value)) return value;
  const { systolic, diastolic } = optionalObject(value) ?? {};
  const isPressure = typeof systolic === "number" && typeof diastolic === "number";
  return isPressure ? { systolic, diastolic } : undefined;
}

function requireRange(value: unknown) {
  const { start, end } = requireObject(value, "range");
  if (typeof start === "string" && typeof end === "string") return { start, end };
  throw new HealthError("invalid_range", "range.start and range.end are required");
}

function requireObject(value: unknown, label: string): JsonRecord {
  if (!isRecord(value)) throw new Error(`${label} must be an object`);
  return value;
}

function requireList(value: unknown, label: string): unknown[] {
  if (!Array.isArray(value)) throw new Error(`${label} must be an array`);
  return value;
}

function optionalObject(value: unknown): JsonRecord | undefined {
  return isRecord(value) ? value : undefined;
}

function finiteNumber(value: unknown): number | undefined {
  return Number.isFinite(value) ? (value as number) : undefined;
}

function oneOf<Choice>(value: unknown, choices: readonly Choice[]): Choice | undefined {
  return choices.find((choice) => choice === value);
}
