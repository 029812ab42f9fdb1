import { t } from "@lingui/core/macro";
import { compareStructural } from "mobx";
import { parseRecord } from "../../../json.ts";
import type { ChatConfig } from "../../../types/chat.ts";
import { DEFAULT_CRON_EXPRESSION } from "./build-cron.ts";
import type { AutomationRow, ScheduleKind } from "./listed-automation.ts";

/** What the form is about, by its columns. */
export interface AutomationFields {
  name: string;
  schedule_kind: ScheduleKind;
  schedule: string;
  run_at: number | null;
  schedule_timezone: string | null;
  agent_id: string | null;
  config: ChatConfig;
}

/** The same columns as they are stored. */
export type StoredFields = Pick<AutomationRow, keyof AutomationFields>;

/** The columns that differ, and of the config only the keys that do. */
export type AutomationChanges = Partial<Omit<AutomationFields, "config">> & {
  config?: Partial<ChatConfig>;
};

/** Changes as they are kept: the text of a config holds the changed keys alone. */
export type StoredChanges = Partial<StoredFields>;

/** Changes that outlast the form, with what was stored when they began. */
export type KeptChanges = StoredChanges & { before?: AutomationFields };

export const blankAutomation: StoredFields = {
  name: "",
  schedule_kind: "cron",
  schedule: DEFAULT_CRON_EXPRESSION,
  run_at: null,
  schedule_timezone: null,
  agent_id: null,
  config: null,
};

const scheduleColumns = ["schedule_kind", "schedule", "run_at", "schedule_timezone"] as const;

export function automationChanges(
  fields: AutomationFields,
  before: AutomationFields,
): AutomationChanges {
  const { config, ...changes } = differing(fields, before);
  return config ? { ...changes, config: differing(config, before.config) } : changes;
}

/** The newest fields, but for those that have changes: they stay as they were before these. */
export function beforeChanges(
  changes: AutomationChanges,
  before: AutomationFields,
  newest: AutomationFields,
): AutomationFields {
  const columns = changesSchedule(changes) ? scheduleColumns : [];
  return {
    ...newest,
    ...picked(before, [...Object.keys(changes), ...columns]),
    config: { ...newest.config, ...picked(before.config, Object.keys(changes.config ?? {})) },
  };
}

/** What others have changed of that which has changes here too. */
export function changedByBoth(
  changes: AutomationChanges,
  news: AutomationChanges,
): AutomationChanges {
  const columns = changesSchedule(changes) ? scheduleColumns : [];
  const both = picked(news, [...Object.keys(changes), ...columns]);
  const config = picked(news.config ?? {}, Object.keys(changes.config ?? {}));
  return { ...both, config: Object.keys(config).length > 0 ? config : undefined };
}

/** What others have changed of that which has no changes here. */
export function unchangedHere(
  changes: AutomationChanges,
  news: AutomationChanges,
): AutomationChanges {
  const both = changedByBoth(changes, news);
  const isNew = (key: string) => key !== "config" && !(key in both);
  const config = Object.keys(news.config ?? {}).filter((key) => !(key in (both.config ?? {})));
  return {
    ...picked(news, Object.keys(news).filter(isNew)),
    ...(config.length > 0 && { config: picked(news.config ?? {}, config) }),
  };
}

export function changesSchedule(changes: AutomationChanges): boolean {
  return scheduleColumns.some((column) => column in changes);
}

export function storedChanges({ config, ...changes }: AutomationChanges): StoredChanges {
  return { ...changes, ...(config && { config: JSON.stringify(config) }) };
}

/** All that a config holds beside the changes stays. */
export function withChanges(
  stored: StoredFields,
  { config, ...changes }: StoredChanges,
): StoredFields {
  if (!config) return { ...stored, ...changes };
  const merged = { ...parseRecord(stored.config), ...parseRecord(config) };
  return { ...stored, ...changes, config: JSON.stringify(merged) };
}

/** The names of the changed fields, as the form calls them. */
export function changedLabels(changes: AutomationChanges): string[] {
  const labels = [
    changes.name !== undefined && t`Name`,
    changesSchedule(changes) && t`Schedule`,
    changes.agent_id !== undefined && t`Agent`,
    changes.config && t`Prompt`,
  ];
  return labels.filter((label) => typeof label === "string");
}

function picked<Fields extends object>(fields: Fields, keys: readonly string[]): Partial<Fields> {
  const entries = Object.entries(fields).filter(([key]) => keys.includes(key));
  return Object.fromEntries(entries) as Partial<Fields>;
}

function differing<Fields extends object>(fields: Fields, others: Fields): Partial<Fields> {
  const entries = Object.entries(fields).filter(
    ([key, value]) => !compareStructural(value, others[key as keyof Fields]),
  );
  return Object.fromEntries(entries) as Partial<Fields>;
}
