import { computed, observableRef } from "mobx";
import { parseRecord } from "../../../json.ts";
import { buildChatConfig } from "../../conversation/thread/send/chat-config.ts";
import {
  type AutomationChanges,
  type AutomationFields,
  automationChanges,
  beforeChanges,
  blankAutomation,
  changedByBoth,
  type StoredFields,
  unchangedHere,
} from "./automation-changes.ts";
import { type AutomationConfig, parseAutomationConfig } from "./automation-config.ts";
import { buildCronExpression, DEFAULT_CRON_EXPRESSION } from "./build-cron.ts";
import { parseCronSchedule } from "./cron-schedule.ts";
import type { ScheduleKind } from "./listed-automation.ts";
import { deviceTimezone } from "./timezones.ts";

/** What a form shows, or would show of a row. */
export interface ShownFields {
  name: string;
  kind: ScheduleKind;
  /** From `plainExpression`. */
  expression: string;
  runAt: number | null;
  agentId: string | null;
  config: AutomationConfig;
}

/** What the fields depend on beside the form. */
interface Surroundings {
  readonly agents: { agentById(id: string | null): { deletedAt?: unknown } | null | undefined };
  readonly modelPreferences: {
    effortFor(modelId: string): string | null;
    costTierFor(modelId: string): string | null;
  };
}

/** Compares what a form shows of an automation with what is stored, and with that as it was when the user began. */
export class AutomationBasis {
  /** The newest row, or what a new automation begins with. */
  @observableRef accessor stored: StoredFields = blankAutomation;
  /** The same as it was when the user began to change it, as far as that was changed. */
  @observableRef accessor before: AutomationFields | null = null;
  /** For a config that names none. */
  defaultModelId = "";

  constructor(
    private readonly surroundings: Surroundings,
    private readonly readForm: () => ShownFields,
  ) {}

  @computed get fields(): AutomationFields {
    return this.fieldsOf(this.readForm());
  }

  @computed get storedFields(): AutomationFields {
    const { agent_id, config, name, run_at, schedule, schedule_kind } = this.stored;
    return this.fieldsOf({
      name: name ?? "",
      kind: schedule_kind ?? "cron",
      expression: plainExpression(schedule || DEFAULT_CRON_EXPRESSION),
      runAt: run_at,
      agentId: agent_id,
      config: parseAutomationConfig(config),
    });
  }

  @computed get changes(): AutomationChanges {
    return automationChanges(this.fields, this.storedFields);
  }

  /** What is stored now in place of what the user has begun to change. */
  @computed get changedMeanwhile(): AutomationChanges {
    const { before, changes, storedFields } = this;
    return before ? changedByBoth(changes, automationChanges(storedFields, before)) : {};
  }

  /** Keeps all of a stored one that the form does not show. */
  get changedConfig(): string {
    const { changes, fields, stored } = this;
    const isStored = "id" in stored;
    return JSON.stringify({
      ...(isStored ? parseRecord(stored.config) : fields.config),
      ...changes.config,
    });
  }

  /** The form shows changes that began at `before`, or just now. */
  begin(before = this.storedFields) {
    this.before = beforeChanges(this.changes, before, this.storedFields);
  }

  /** Answers what is new of that which has no changes here. */
  follow(row: StoredFields): AutomationChanges {
    const { before, changes, storedFields } = this;
    this.stored = row;
    this.before = beforeChanges(changes, before ?? storedFields, this.storedFields);
    return unchangedHere(changes, automationChanges(this.storedFields, storedFields));
  }

  /** What was written for an agent that is deleted meanwhile falls to the assistant. */
  livingAgentId(agentId: string | null): string | null {
    return this.surroundings.agents.agentById(agentId)?.deletedAt ? null : agentId;
  }

  /** An unchanged schedule keeps its time zone; a new one has that of the device. */
  timezoneOf(expression: string): string {
    const { schedule, schedule_timezone } = this.stored;
    const isUnchanged = schedule && plainExpression(schedule) === expression;
    return (isUnchanged && schedule_timezone) || deviceTimezone();
  }

  private fieldsOf({ config, expression, kind, ...shown }: ShownFields): AutomationFields {
    const { modelPreferences } = this.surroundings;
    const modelId = config.modelId ?? this.defaultModelId;
    const isOnce = kind === "once";
    return {
      name: shown.name.trim(),
      schedule_kind: kind,
      schedule: isOnce ? "" : expression,
      run_at: isOnce ? shown.runAt : null,
      schedule_timezone: isOnce ? null : this.timezoneOf(expression),
      agent_id: this.livingAgentId(shown.agentId),
      config: buildChatConfig(
        config.prompt.trim(),
        modelId,
        config.mode,
        modelPreferences.effortFor(modelId),
        modelPreferences.costTierFor(modelId),
        config.files,
        { priority: config.notificationPriority },
      ),
    };
  }
}

/** The same schedule has the same expression, so that "5.0 9 * * *" also runs at five past nine. */
export function plainExpression(expression: string): string {
  return buildCronExpression(parseCronSchedule(expression));
}
