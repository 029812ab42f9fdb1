import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef } from "mobx";
import { parseRecord } from "../../../json.ts";
import { nextRunTime } from "../../../schedules/next-run.ts";
import type { ChatConfig, ChatFileRef } from "../../../types/chat.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { AttachmentTracker } from "../../conversation/composer/attachment-tracker.ts";
import { ComposerInput } from "../../conversation/composer/composer-input.ts";
import { buildChatConfig } from "../../conversation/thread/send/chat-config.ts";
import type { mergeApart } from "../../files/open-file/content/merge-texts.ts";
import {
  type AutomationChanges,
  type AutomationFields,
  automationChanges,
  beforeChanges,
  blankAutomation,
  changedByBoth,
  changesSchedule,
  type KeptChanges,
  type StoredFields,
  withChanges,
} from "./automation-changes.ts";
import { type AutomationConfig, parseAutomationConfig } from "./automation-config.ts";
import { buildCronExpression, DEFAULT_CRON_EXPRESSION } from "./build-cron.ts";
import { parseCronSchedule } from "./cron-schedule.ts";
import type { ScheduleKind } from "./listed-automation.ts";
import { ScheduleBuilder } from "./schedule-builder.ts";
import { deviceTimezone } from "./timezones.ts";

/** What the form shows, or would show of a row. */
interface ShownFields {
  name: string;
  kind: ScheduleKind;
  expression: string;
  runAt: number | null;
  agentId: string | null;
  config: AutomationConfig;
}

/** How far ahead a new one-off is set. */
const ONE_OFF_DEFAULT_OFFSET_MS = 3_600_000;

/** The fields for an automation. Those that the user has not changed follow what is stored. */
export class AutomationForm {
  @observable accessor name = "";
  @observable accessor scheduleKind: ScheduleKind = "cron";
  /** The time of a one-off. */
  @observable accessor runAt: number | null = null;
  /** Null for the space's assistant. */
  @observable accessor agentId: string | null = null;
  readonly schedule = new ScheduleBuilder();
  readonly prompt = new ComposerInput();
  readonly attachments: AttachmentTracker;

  /** The newest row, or what a new automation begins with. */
  @observableRef protected accessor stored: StoredFields = blankAutomation;
  /** The same as it was when the user began to change it, as far as that was changed. */
  @observableRef protected accessor before: AutomationFields | null = null;
  /** For a config that names none. */
  private defaultModelId = "";
  /** The files that came with the form, each as it is stored. */
  private storedFiles: ChatFileRef[] = [];

  constructor(protected readonly runtime: AppRuntime) {
    this.attachments = new AttachmentTracker(runtime, this.prompt, () => "");
  }

  /** The assistant comes first. */
  @computed get agentOptions(): { value: string; label: string }[] {
    const { customAgents, spaceAssistant } = this.runtime.agents;
    return [spaceAssistant, ...customAgents].flatMap((agent) =>
      agent?.enabled ? { value: agent.id, label: agent.name } : [],
    );
  }

  get selectedAgentId(): string {
    return this.livingAgentId(this.agentId) ?? this.runtime.agents.spaceAssistant?.id ?? "";
  }

  /** In which the schedule will run, as it stands in an open picker. The time of a one-off is that of the device. */
  @computed get timezone(): string {
    if (this.scheduleKind === "once") return deviceTimezone();
    const { draftValue, isOpen, value } = this.schedule;
    return this.timezoneOf(isOpen ? draftValue : value);
  }

  @action setName(name: string) {
    this.name = name;
  }

  @action setScheduleKind(kind: ScheduleKind) {
    this.scheduleKind = kind;
    if (kind === "once") this.runAt ??= Date.now() + ONE_OFF_DEFAULT_OFFSET_MS;
  }

  @action setRunAt(time: number) {
    this.runAt = time;
  }

  @action setAgentId(agentId: string) {
    this.agentId = this.storedAgentId(agentId);
  }

  @computed protected get fields(): AutomationFields {
    const { prompt } = this;
    const files = this.attachments.refs.map(
      (ref) => this.storedFiles.find(({ path }) => path === ref.path) ?? ref,
    );
    return this.fieldsOf({
      name: this.name,
      kind: this.scheduleKind,
      expression: this.expression,
      runAt: this.runAt,
      agentId: this.agentId,
      config: {
        prompt: prompt.submitText,
        modelId: prompt.modelId,
        mode: prompt.mode,
        files,
        notificationPriority: prompt.notificationPriority,
      },
    });
  }

  @computed protected get changes(): AutomationChanges {
    return automationChanges(this.fields, this.storedFields);
  }

  /** What is stored now in place of what the user has begun to change. */
  @computed protected get changedMeanwhile(): AutomationChanges {
    const { before, changes, storedFields } = this;
    return before ? changedByBoth(changes, automationChanges(storedFields, before)) : {};
  }

  /** Keeps all of a stored one that the form does not show. */
  protected get changedConfig(): string {
    const { changes, fields, stored } = this;
    const isStored = "id" in stored;
    return JSON.stringify({
      ...(isStored ? parseRecord(stored.config) : fields.config),
      ...changes.config,
    });
  }

  /** Shows a row, or a blank form, with changes in it. */
  protected begin(stored: StoredFields, { before, ...changes }: KeptChanges) {
    const { modelPreferences } = this.runtime;
    this.defaultModelId = this.prompt.selectedModelId || modelPreferences.getDefaultModelId();
    this.stored = stored;
    this.storedFiles = [];
    this.show(withChanges(stored, changes));
    const { storedFields } = this;
    this.before = beforeChanges(this.changes, before ?? storedFields, storedFields);
  }

  /** Takes over what was saved elsewhere, but for what the user has changed here. */
  @action protected follow(row: StoredFields) {
    const { before, changes, prompt, storedFields } = this;
    this.stored = row;
    this.before = beforeChanges(changes, before ?? storedFields, this.storedFields);
    const news = automationChanges(this.storedFields, storedFields);
    if (news.name !== undefined && changes.name === undefined) this.name = news.name;
    if (news.agent_id !== undefined && changes.agent_id === undefined) this.agentId = row.agent_id;
    if (changesSchedule(news) && !changesSchedule(changes)) this.showSchedule(row);

    const config = parseAutomationConfig(row.config);
    const isNew = (key: keyof ChatConfig) =>
      key in (news.config ?? {}) && !(key in (changes.config ?? {}));
    if (isNew("prompt")) prompt.setText(config.prompt);
    if (isNew("notification")) prompt.setNotificationPriority(config.notificationPriority);
    if (isNew("modelId")) prompt.selectedModelId = config.modelId ?? this.defaultModelId;
    if (isNew("files") && !this.attachments.hasUnready) {
      prompt.clearFiles();
      prompt.applyOverrides({ files: this.attachmentsOf(config.files) });
    }
  }

  /** The prompt gets what others have written in other places of it. */
  @action protected joinPrompts(join: typeof mergeApart) {
    const { before, changedMeanwhile, prompt, storedFields } = this;
    if (!before || changedMeanwhile.config?.prompt === undefined) return;
    const newest = storedFields.config.prompt;
    const joined = join(before.config.prompt, prompt.submitText.trim(), newest);
    if (joined === null) return;
    prompt.setText(joined);
    this.before = { ...before, config: { ...before.config, prompt: newest } };
  }

  protected scheduleObstacle(): string | null {
    if (this.scheduleKind === "once") {
      return this.runAt && this.runAt > Date.now() ? null : t`Pick a future time`;
    }
    if (!this.expression) return t`Name, schedule, and prompt are required`;
    return this.neverRuns ? t`This schedule never comes due` : null;
  }

  protected uploadFailure(): string | null {
    const hasFailed = this.prompt.pendingFiles.some(({ status }) => status === "error");
    return hasFailed ? t`A file could not be uploaded. Remove it, or add it again.` : null;
  }

  protected storedAgentId(agentId: string): string | null {
    return agentId && agentId !== this.runtime.agents.spaceAssistant?.id ? agentId : null;
  }

  private show(form: StoredFields) {
    const { files, modelId, prompt, ...shown } = parseAutomationConfig(form.config);
    this.name = form.name ?? "";
    this.agentId = form.agent_id;
    this.showSchedule(form);
    this.schedule.discardDraft();
    this.prompt.setup({
      ...shown,
      text: prompt,
      serializedText: prompt,
      files: this.attachmentsOf(files),
      selectedModelId: modelId ?? this.defaultModelId,
      modeExplicit: true,
    });
  }

  private showSchedule({ run_at, schedule, schedule_kind }: StoredFields) {
    this.scheduleKind = schedule_kind ?? "cron";
    this.runAt = run_at;
    this.schedule.setValue(schedule || DEFAULT_CRON_EXPRESSION);
  }

  private attachmentsOf(files: ChatFileRef[]) {
    this.storedFiles.push(...files);
    return this.attachments.rehydrate(files);
  }

  /** As described in the picker, so that "5.0 9 * * *" also runs at five past nine. */
  @computed private get expression(): string {
    return plainExpression(this.schedule.value);
  }

  @computed private get neverRuns(): boolean {
    const { expression } = this;
    return nextRunTime(expression, Date.now(), this.timezoneOf(expression)) === null;
  }

  @computed protected get storedFields(): AutomationFields {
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

  private fieldsOf({ config, expression, kind, ...shown }: ShownFields): AutomationFields {
    const { modelPreferences } = this.runtime;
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

  /** What was written for an agent that is deleted meanwhile falls to the assistant. */
  private livingAgentId(agentId: string | null): string | null {
    return this.runtime.agents.agentById(agentId)?.deletedAt ? null : agentId;
  }

  /** An unchanged schedule keeps its time zone; a new one has that of the device. */
  private timezoneOf(expression: string): string {
    const { schedule, schedule_timezone } = this.stored;
    const isUnchanged = schedule && plainExpression(schedule) === expression;
    return (isUnchanged && schedule_timezone) || deviceTimezone();
  }
}

/** The same schedule has the same expression. */
function plainExpression(expression: string): string {
  return buildCronExpression(parseCronSchedule(expression));
}
