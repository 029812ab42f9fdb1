import { t } from "@lingui/core/macro";
import {
  action,
  autorun,
  compareStructural,
  computed,
  observable,
  observableRef,
  reaction,
  runInAction,
} from "mobx";
import { parseRecord } from "../../json.ts";
import { nextRunTime } from "../../schedules/next-run.ts";
import { toError } from "../../to-error.ts";
import type { ChatConfig, ChatFileRef } from "../../types/chat.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { AttachmentTracker } from "../composer/attachment-tracker.ts";
import { ComposerInput } from "../composer/composer-input.ts";
import { insertSyncedRow } from "../db/synced-rows.ts";
import { Disposers } from "../disposers.ts";
import { buildChatConfig } from "../thread/send/chat-config.ts";
import type { UnsentEntries } from "../unsent/unsent-entries.ts";
import { parseAutomationConfig } from "./automation-config.ts";
import type { AutomationPanel } from "./automation-panel.ts";
import { buildCronExpression, DEFAULT_CRON_EXPRESSION } from "./build-cron.ts";
import { parseCronSchedule } from "./cron-schedule.ts";
import type { AutomationRow, ScheduleKind } from "./listed-automation.ts";
import { ScheduleBuilder } from "./schedule-builder.ts";

/** How far ahead a new one-off is set. */
const ONE_OFF_DEFAULT_OFFSET_MS = 3_600_000;

/** What a save writes. */
interface AutomationFields {
  name: string;
  schedule_kind: ScheduleKind;
  schedule: string;
  run_at: number | null;
  schedule_timezone: string | null;
  agent_id: string | null;
  config: ChatConfig;
}

/** What the form begins with. */
type StoredForm = Pick<
  AutomationRow,
  "name" | "schedule_kind" | "schedule" | "run_at" | "agent_id" | "config"
>;

/**
 * The form for a new automation, and for changes of one. What is typed outlasts the dialog and the page, until it
 * is saved or the user agrees that it may go.
 */
export class AutomationEditor {
  @observable accessor isOpen = false;
  /** Null for a new automation. */
  @observable accessor editingId: string | null = null;
  @observable accessor name = "";
  @observable accessor scheduleKind: ScheduleKind = "cron";
  /** The time of a one-off. */
  @observable accessor runAt: number | null = null;
  /** Null for the space's assistant. */
  @observable accessor agentId: string | null = null;
  @observable accessor isSaving = false;
  /** The user is asked whether the changes may go. */
  @observable accessor isDiscardAsked = false;
  readonly schedule = new ScheduleBuilder();
  readonly prompt = new ComposerInput();
  readonly attachments: AttachmentTracker;

  @observable private accessor error: string | null = null;
  /** The row and the form as they were when the dialog opened. */
  @observableRef private accessor openedRow: AutomationRow | null = null;
  @observableRef private accessor openedWith: AutomationFields | null = null;
  /** The files that came with the form, each as it is stored. */
  private storedFiles: ChatFileRef[] = [];
  private draftId = "";
  private readonly disposers = new Disposers();
  private readonly openDisposers = new Disposers();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly panel: AutomationPanel,
  ) {
    this.attachments = new AttachmentTracker(runtime, this.prompt, () => "");
  }

  init() {
    this.attachments.start();
    this.disposers.add(
      reaction(
        () => this.runtime.panes.scopeKey,
        () => this.leave(),
      ),
    );
  }

  close() {
    this.disposers.dispose();
    this.leave();
    this.attachments.stop();
  }

  /** The assistant comes first. */
  @computed get agentOptions(): { value: string; label: string }[] {
    const { customAgents, spaceAssistant } = this.runtime.agents;
    return [spaceAssistant, ...customAgents].flatMap((agent) =>
      agent?.enabled ? { value: agent.id, label: agent.name } : [],
    );
  }

  get selectedAgentId(): string {
    return this.livingAgentId ?? this.runtime.agents.spaceAssistant?.id ?? "";
  }

  /** In which the schedule will run, as it stands in an open picker. The time of a one-off is that of the device. */
  @computed get timezone(): string {
    if (this.scheduleKind === "once") return deviceTimezone();
    const { draftValue, isOpen, value } = this.schedule;
    return this.timezoneOf(isOpen ? draftValue : value);
  }

  @computed get canSubmit(): boolean {
    return !this.isSaving && this.obstacle() === null;
  }

  /** Why the last save has failed, or why there can be none with this schedule or these files. */
  get problem(): string | null {
    return this.error ?? this.scheduleObstacle() ?? this.uploadFailure();
  }

  @computed get hasChanges(): boolean {
    return this.attachments.hasUnready || !compareStructural(this.fields, this.openedWith);
  }

  /** With what was typed for a new automation of this space and not saved. */
  openNew(agentId = "") {
    const { space, userPreferences } = this.runtime;
    this.open(`new:${space.currentSpaceId}`, {
      name: "",
      schedule_kind: "cron",
      schedule: DEFAULT_CRON_EXPRESSION,
      run_at: null,
      agent_id: this.storedAgentId(agentId),
      config: JSON.stringify({ notification: userPreferences.notification }),
    });
  }

  /** With the changes that were typed and not saved. */
  openEdit(row: AutomationRow) {
    this.open(row.id, row, row);
  }

  /** Asks first when something would be lost. */
  @action requestClose() {
    if (this.isSaving) return;
    if (this.hasChanges) this.isDiscardAsked = true;
    else this.leave();
  }

  /** Makes room for what opens out of the form, which comes back as it was. */
  setAside() {
    if (!this.isSaving) this.leave();
  }

  @action keepChanges() {
    this.isDiscardAsked = false;
  }

  discardChanges() {
    this.leave();
    this.drafts.remove(this.draftId);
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

  /** False when nothing was saved; `problem` says why. */
  @action async submit(): Promise<boolean> {
    if (this.isSaving) return false;
    // The time of a one-off may have passed since it was last looked at.
    this.error = this.obstacle();
    if (this.error) return false;
    const { draftId, drafts } = this;
    const { notificationPriority } = this.prompt;
    this.isSaving = true;
    const failure = await this.write().catch(
      (error) => toError(error).message || t`Failed to create automation`,
    );
    runInAction(() => {
      this.isSaving = false;
      if (this.draftId !== draftId) return;
      if (failure) this.error = failure;
      else this.leave();
    });
    if (failure) return false;
    drafts.remove(draftId);
    this.runtime.userPreferences.setNotificationPriority(notificationPriority);
    return true;
  }

  /** What was written for an agent that is deleted meanwhile falls to the assistant. */
  private get livingAgentId(): string | null {
    return this.runtime.agents.agentById(this.agentId)?.deletedAt ? null : this.agentId;
  }

  private get drafts(): UnsentEntries<StoredForm> {
    return this.runtime.unsent.entriesOf(`${this.runtime.session.user?.id}`, "automations");
  }

  /** As described in the picker, so that "5.0 9 * * *" also runs at five past nine. */
  @computed private get expression(): string {
    return plainExpression(this.schedule.value);
  }

  @computed private get neverRuns(): boolean {
    const { expression } = this;
    return nextRunTime(expression, Date.now(), this.timezoneOf(expression)) === null;
  }

  @computed private get fields(): AutomationFields {
    const { modelPreferences } = this.runtime;
    const { prompt } = this;
    const isOnce = this.scheduleKind === "once";
    return {
      name: this.name.trim(),
      schedule_kind: this.scheduleKind,
      schedule: isOnce ? "" : this.expression,
      run_at: isOnce ? this.runAt : null,
      schedule_timezone: isOnce ? null : this.timezoneOf(this.expression),
      agent_id: this.livingAgentId,
      config: buildChatConfig(
        prompt.submitText.trim(),
        prompt.modelId,
        prompt.mode,
        modelPreferences.effortFor(prompt.modelId),
        modelPreferences.costTierFor(prompt.modelId),
        this.attachments.refs.map(
          (ref) => this.storedFiles.find(({ path }) => path === ref.path) ?? ref,
        ),
        prompt.notification,
      ),
    };
  }

  @action private open(draftId: string, form: StoredForm, row: AutomationRow | null = null) {
    this.leave();
    this.draftId = draftId;
    this.editingId = row?.id ?? null;
    this.openedRow = row;
    this.storedFiles = [];
    this.error = null;
    this.show(form);
    this.openedWith = this.fields;
    const { drafts } = this;
    const draft = drafts.get(draftId);
    // A new automation is for the agent that it is opened for.
    if (draft) this.show(row ? draft : { ...draft, agent_id: form.agent_id });
    this.isOpen = true;
    this.openDisposers.add(
      autorun(() => {
        const { config, ...fields } = this.fields;
        if (this.hasChanges) drafts.put(draftId, { ...fields, config: JSON.stringify(config) });
        else drafts.remove(draftId);
      }),
    );
  }

  private show(form: StoredForm) {
    const { modelPreferences } = this.runtime;
    const { files, modelId, prompt, ...shown } = parseAutomationConfig(form.config);
    this.name = form.name ?? "";
    this.scheduleKind = form.schedule_kind ?? "cron";
    this.runAt = form.run_at;
    this.agentId = form.agent_id;
    this.schedule.setValue(form.schedule || DEFAULT_CRON_EXPRESSION);
    this.schedule.discardDraft();
    this.storedFiles.push(...files);
    this.prompt.setup({
      ...shown,
      text: prompt,
      serializedText: prompt,
      files: this.attachments.rehydrate(files),
      selectedModelId:
        modelId ?? (this.prompt.selectedModelId || modelPreferences.getDefaultModelId()),
      modeExplicit: true,
    });
  }

  /** What was typed stays among the drafts. */
  @action private leave() {
    this.openDisposers.dispose();
    this.isOpen = false;
    this.isDiscardAsked = false;
  }

  private obstacle(): string | null {
    const { session, space } = this.runtime;
    if (!space.currentSpaceId) return t`Select a space first`;
    if (!session.user) return t`Log in to create automations`;
    if (!this.name.trim() || !this.prompt.submitText.trim()) return t`Name and prompt are required`;
    const lastingObstacle = this.scheduleObstacle() ?? this.uploadFailure();
    if (lastingObstacle) return lastingObstacle;
    return this.attachments.hasUnready ? t`Wait for attachments to finish uploading` : null;
  }

  private scheduleObstacle(): string | null {
    if (this.scheduleKind === "once") {
      return this.runAt && this.runAt > Date.now() ? null : t`Pick a future time`;
    }
    if (!this.expression) return t`Name, schedule, and prompt are required`;
    return this.neverRuns ? t`This schedule never comes due` : null;
  }

  private uploadFailure(): string | null {
    const hasFailed = this.prompt.pendingFiles.some(({ status }) => status === "error");
    return hasFailed ? t`A file could not be uploaded. Remove it, or add it again.` : null;
  }

  /** An unchanged schedule keeps its time zone; a new one has that of the device. */
  private timezoneOf(expression: string): string {
    const { schedule, schedule_timezone } = this.openedRow ?? {};
    const isUnchanged = schedule && plainExpression(schedule) === expression;
    return (isUnchanged && schedule_timezone) || deviceTimezone();
  }

  private storedAgentId(agentId: string): string | null {
    return agentId && agentId !== this.runtime.agents.spaceAssistant?.id ? agentId : null;
  }

  /** Answers why nothing was written. */
  private async write(): Promise<string | null> {
    const { editingId, fields, runtime } = this;
    if (editingId) return this.update(editingId);
    await insertSyncedRow(runtime, "automations", {
      id: crypto.randomUUID(),
      space_id: runtime.space.currentSpaceId,
      user_id: runtime.session.user?.id ?? null,
      ...fields,
      config: this.configOver(this.openedRow),
      enabled: 1,
      thread_id: null,
      consecutive_failures: 0,
      paused_at: null,
      pause_kind: null,
      last_run_at: null,
      last_error: null,
    });
    return null;
  }

  /** Writes only what was changed here, for another window may have changed the rest. */
  private async update(id: string): Promise<string | null> {
    const { config, ...changes } = differing(this.fields, this.openedWith);
    const row = { name: this.fields.name, ...changes };
    const newest = this.panel.rowsById.get(id) ?? this.openedRow;
    const stored = config ? { ...row, config: this.configOver(newest) } : row;
    const { rowsAffected } = await this.runtime.db.update("automations", stored, "id = ?", [id]);
    if (rowsAffected > 0) return null;
    runInAction(() => {
      this.editingId = null;
    });
    return t`This automation was deleted. You can create it again.`;
  }

  /** Keeps all of the stored one that the form does not show. */
  private configOver(row: AutomationRow | null): string {
    const { config } = this.fields;
    const changes = differing(config, this.openedWith?.config);
    return JSON.stringify({ ...(parseRecord(row?.config) ?? config), ...changes });
  }
}

function deviceTimezone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone;
}

/** The same schedule has the same expression. */
function plainExpression(expression: string): string {
  return buildCronExpression(parseCronSchedule(expression));
}

function differing<Fields extends object>(fields: Fields, others?: Fields | null): Partial<Fields> {
  const entries = Object.entries(fields).filter(
    ([key, value]) => !compareStructural(value, others?.[key as keyof Fields]),
  );
  return Object.fromEntries(entries) as Partial<Fields>;
}
