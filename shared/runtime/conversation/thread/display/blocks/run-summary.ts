/*
 * Words a run of segments as one short line for its header. Each segment becomes an item with a
 * kind, a state and perhaps a detail, or is left out; neighbouring items of the same kind and
 * state are then merged into one phrase. If the line is too long, fewer steps are named and the
 * others counted. Items and finished labels are cached weakly by segment object, so a segment that
 * changes has to arrive as a new object to be summed up again.
 */
import { t } from "@lingui/core/macro";
import { compareShallow } from "mobx";
import { textOf } from "../../../../../json.ts";
import { lastPathSegment } from "../../../../../last-path-segment.ts";
import { i18n } from "../../../../../locale/i18n.ts";
import {
  ACTIVITY_HEADER_MAX_CHARS,
  type ActivityKind,
  activityKindOrOther,
  callActivityLabel,
} from "../../../../../tools/activity-kinds.ts";
import { type CallState, callStateOf, outcomeMark } from "../../../../../tools/call-state.ts";
import {
  commandNamesSummary,
  displayFilePath,
  truncateLabel,
} from "../../../../../tools/label-text.ts";
import { nonBlankField, normalizeToolInput, toolAction } from "../../../../../tools/tool-input.ts";
import type { JsonRecord } from "../../../../../types/chat.ts";
import { isToolCall, type Segment, type ToolCallSegment } from "../../records/segments.ts";
import { fileEditLineStats, type LineStats } from "../file-edit-lines.ts";

/** One step of a run, as its summary names it. */
export interface ActivityItem extends Partial<LineStats> {
  kind: ActivityKind;
  state: CallState;
  detail?: string;
}

const commandChars = 40;

// A reply that streams is summed up anew in every frame, though only its last run has changed.
const items = new WeakMap<Segment, ActivityItem>();
/**
 * Keyed by the first segment of a run. A run that has grown finds the old entry, fails the
 * comparison and replaces it; the locale is kept because the text is translated.
 */
const labels = new WeakMap<Segment, { run: readonly Segment[]; locale: string; text: string }>();

/** Such as "Read main.py, ran 2 commands". */
export function runContainerLabel(run: readonly Segment[]): string {
  const [first] = run;
  if (!first) return "";
  const known = labels.get(first);
  if (known?.locale === i18n.locale && compareShallow(known.run, run)) return known.text;
  const text = fittedSummary(run.map(activityItemOf).filter((item) => item !== null));
  labels.set(first, { run, locale: i18n.locale, text });
  return text;
}

export function activityItemOf(segment: Segment): ActivityItem | null {
  // Null leaves a segment out of the summary. What is neither a call nor a text counts as finished
  // thinking.
  if (!isToolCall(segment))
    return segment.type === "text" ? null : { kind: "thinking", state: "done" };
  if (segment.name === "notify") return null;
  const item = items.get(segment) ?? itemOfCall(segment);
  items.set(segment, item);
  return item;
}

function itemOfCall(call: ToolCallSegment): ActivityItem {
  const { name, input: given, fileEdit } = call;
  const state = callStateOf(call);
  const input = normalizeToolInput(given);
  const kind = activityKindOrOther(name, toolAction(name, given));
  const detail = detailOf(kind, name, input);
  const isEdit = kind === "writing" || kind === "deleting";
  // Line counts are added only to edits that are done or running; in other states the item has
  // none, and the sums take them as 0.
  if (!isEdit || (state !== "done" && state !== "running")) return { kind, state, detail };
  const stats = fileEditLineStats(fileEdit?.editType, textOf(input.content), fileEdit?.hunks);
  return { kind, state, detail, ...stats };
}

function detailOf(kind: ActivityKind, name: string, input: JsonRecord): string | undefined {
  const field = (key: string) => nonBlankField(input, key);
  if (kind === "running" || kind === "waiting" || kind === "other") {
    const command = field("command") ?? field("cmd");
    // Without a command the tool's name stands in, with underscores as spaces: "read_page" gives
    // "read page".
    if (!command) return name.replaceAll("_", " ");
    if (kind !== "running") return command;
    return commandNamesSummary(command) || truncateLabel(command, commandChars);
  }
  // A search is named by what it looks for, so its path is passed over.
  const path = kind === "searching" ? undefined : field("path");
  if (path) return lastPathSegment(displayFilePath(path));
  return field("pattern") ?? field("query") ?? field("url");
}

/** Names as many of the first steps as fit on the line, and counts the rest. */
function fittedSummary(steps: readonly ActivityItem[]): string {
  const fits = (text: string) => text.length <= ACTIVITY_HEADER_MAX_CHARS;
  const whole = summaryOf(steps);
  // A single step is returned even when too long, as there would be no rest to count.
  if (steps.length < 2 || fits(whole)) return whole;
  const shortened = (count: number) => {
    const [summary, rest] = [summaryOf(steps.slice(0, count)), steps.length - count];
    return t({
      message: `${summary}, and ${rest} more`,
      comment: "Such as: Read main.py, ran 2 commands, and 3 more",
    });
  };
  // Halves the range of counts. With 5 steps it tries 2 first; if that fits and 3 does not, the
  // line names 2 "and 3 more". Since best starts at 1, one step is named even if nothing fits.
  let [low, high, best] = [1, steps.length - 1, 1];
  while (low <= high) {
    const middle = (low + high) >> 1;
    if (fits(shortened(middle))) [best, low] = [middle, middle + 1];
    else high = middle - 1;
  }
  return shortened(best);
}

/** Gives up once the text is too long, since it is not shown then; one step is always named whole. */
function summaryOf(steps: readonly ActivityItem[]): string {
  let text = "";
  // Stopping early is harmless to the fit test, because the text is over the limit by then and is
  // refused anyway.
  for (let start = 0; start < steps.length && text.length <= ACTIVITY_HEADER_MAX_CHARS; ) {
    const { kind, state } = steps[start] as ActivityItem;
    let end = start + 1;
    // Past the end the optional access gives undefined, which matches no kind and ends the group.
    while (steps[end]?.kind === kind && steps[end]?.state === state) end++;
    const activity = callActivityLabel(kind, state, start === 0);
    const object = objectOf(kind, steps.slice(start, end));
    const mark = outcomeMark(state);
    const words = object ? withObject(activity, object) : activity;
    const step = mark ? `${words} ${mark}` : words;
    text = start === 0 ? step : withNextStep(text, step);
    start = end;
  }
  return text;
}

function withNextStep(steps: string, step: string): string {
  return t({
    message: `${steps}, ${step}`,
    comment: "Such as: Read main.py, ran 2 commands",
  });
}

function withObject(activity: string, object: string): string {
  return t({
    message: `${activity} ${object}`,
    comment: "Such as: Read main.py, or: ran 2 commands",
  });
}

/** What was read or run by steps of one kind and state. */
function objectOf(kind: ActivityKind, group: readonly ActivityItem[]): string {
  // These kinds have no object, so several thoughts in a row read as one bare activity.
  if (kind === "thinking" || kind === "waiting") return "";
  const sum = (side: keyof LineStats) => group.reduce((all, item) => all + (item[side] ?? 0), 0);
  const [added, removed] = [sum("added"), sum("removed")];
  const object = group.length > 1 ? counted(kind, group.length) : group[0]?.detail;
  // Zero sums are falsy and drop out. Two edits with 3 and 2 lines added and 1 removed give "2
  // files +5 −1".
  const words = [object, added && `+${added}`, removed && `−${removed}`];
  return words.filter(Boolean).join(" ");
}

/**
 * Reached only for groups of two or more; a single step shows its detail instead.
 */
function counted(kind: ActivityKind, count: number): string {
  if (kind === "running") return t`${count} commands`;
  return kind === "other" ? t`${count} tools` : t`${count} files`;
}
