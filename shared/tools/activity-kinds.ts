/*
 * Sorts tool calls into a few kinds of activity and words each kind in three ways: under way,
 * finished, and plain for what has not taken place. A tool name and an action lead through the map
 * to a kind; the kind and the state of the call then pick a table, and `cased` translates the
 * entry. The tables hold message descriptors, so nothing is translated while the module loads.
 */
import { msg } from "@lingui/core/macro";
import { ownValue } from "../json.ts";
import { i18n, type MessageDescriptor, translate } from "../locale/i18n.ts";
import type { ToolNamespace } from "../types/tool-vocabulary.ts";
import type { CallState } from "./call-state.ts";

export type ActivityKind =
  "thinking" | "reading" | "writing" | "deleting" | "running" | "searching" | "waiting" | "other";

/** The longest summary line of an activity container. */
export const ACTIVITY_HEADER_MAX_CHARS = 72;

/** One kind for every call of a tool, or one for each of its actions. */
export const TOOL_ACTIVITY_MAP: Partial<
  Record<ToolNamespace, ActivityKind | Record<string, ActivityKind>>
> = {
  fs: {
    read: "reading",
    list: "reading",
    info: "reading",
    write: "writing",
    move: "writing",
    copy: "writing",
    delete: "deleting",
    grep: "searching",
    glob: "searching",
  },
  space_search: "searching",
  web_search: "searching",
  web_fetch: "reading",
  result: "reading",
  wait: "waiting",
  http_request: "reading",
  api_docs: "reading",
  terminal: {
    run: "running",
    create: "running",
    write: "running",
    read: "reading",
    wait: "waiting",
  },
  tovane_docs: "searching",
  automation: { run: "running" },
};

/**
 * The context gives "Running" a catalogue entry of its own, apart from the same English word
 * without one.
 */
export const ACTIVITY_PRESENT_LABELS: Record<ActivityKind, MessageDescriptor> = {
  thinking: msg`Thinking`,
  reading: msg`Reading`,
  writing: msg`Writing`,
  deleting: msg`Deleting`,
  running: msg({ message: "Running", context: "activity" }),
  searching: msg`Searching`,
  waiting: msg`Waiting`,
  other: msg`Using`,
};

/**
 * English "Read" is both past and plain. Without the context here, this entry and the plain one
 * would share a single translation.
 */
export const ACTIVITY_PAST_LABELS: Record<ActivityKind, MessageDescriptor> = {
  thinking: msg`Thought`,
  reading: msg({ message: "Read", context: "done" }),
  writing: msg`Wrote`,
  deleting: msg`Deleted`,
  running: msg`Ran`,
  searching: msg`Searched`,
  waiting: msg`Waited`,
  other: msg`Used`,
};

/** For what has not happened: it waits for permission, or came to nothing. */
const activityPlainLabels: Record<ActivityKind, MessageDescriptor> = {
  thinking: msg`Think`,
  reading: msg`Read`,
  writing: msg`Write`,
  deleting: msg`Delete`,
  running: msg`Run`,
  searching: msg`Search`,
  waiting: msg`Wait`,
  other: msg`Use`,
};

/**
 * Null when the map has no answer: an unlisted tool, or an unlisted action of a tool that is split
 * by action. "web_fetch" is "reading" whatever the action, while "terminal" needs one: "wait"
 * gives "waiting", and the default "" gives null.
 */
export function activityKindOf(name: string, action = ""): ActivityKind | null {
  const entry = ownValue(TOOL_ACTIVITY_MAP, name);
  return (typeof entry === "object" ? ownValue(entry, action) : entry) ?? null;
}

export function activityKindOrOther(name: string, action = ""): ActivityKind {
  return activityKindOf(name, action) ?? "other";
}

export function activityPresentLabel(kind: ActivityKind, capitalized = true): string {
  return cased(ACTIVITY_PRESENT_LABELS[kind], capitalized);
}

export function activityPastLabel(kind: ActivityKind, capitalized = true): string {
  return cased(ACTIVITY_PAST_LABELS[kind], capitalized);
}

export function activityKindLabel(
  kind: ActivityKind,
  inProgress: boolean,
  capitalized = true,
): string {
  return (inProgress ? activityPresentLabel : activityPastLabel)(kind, capitalized);
}

/**
 * Asking, failed, refused and stopped calls share the plain form, so a write that failed reads
 * "Write" and not "Wrote".
 */
export function callActivityLabel(
  kind: ActivityKind,
  state: CallState,
  capitalized = true,
): string {
  if (state === "running" || state === "done") {
    return activityKindLabel(kind, state === "running", capitalized);
  }
  return cased(activityPlainLabels[kind], capitalized);
}

/** Behind a comma. No translation may hold a word that keeps its capital there, such as a German noun. */
function cased(label: MessageDescriptor, capitalized: boolean): string {
  const text = translate(label);
  return capitalized ? text : text.toLocaleLowerCase(i18n.locale);
}
