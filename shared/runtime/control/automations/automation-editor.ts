import { t } from "@lingui/core/macro";
import { action, autorun, computed, observable, reaction, runInAction } from "mobx";
import { nextRunTime } from "../../../schedules/next-run.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import type { ChatConfig, ChatFileRef } from "../../../types/chat.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { AttachmentTracker } from "../../conversation/composer/attachment-tracker.ts";
import { ComposerInput } from "../../conversation/composer/composer-input.ts";
import { mergeApart, mergeTexts } from "../../files/open-file/content/merge-texts.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { insertSyncedRow } from "../../ground/db/synced-rows.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { replaceQuestion } from "../../ground/unsent/replace-question.ts";
import type { UnsentEntries } from "../../ground/unsent/unsent-entries.ts";
import { AutomationBasis, plainExpression } from "./automation-basis.ts";
import {
  blankAutomation,
  changedLabels,
  changesSchedule,
  type KeptChanges,
  type StoredFields,
  storedChanges,
  withChanges,
} from "./automation-changes.ts";
import { parseAutomationConfig } from "./automation-config.ts";
import type { AutomationPanel } from "./automation-panel.ts";
import { DEFAULT_CRON_EXPRESSION } from "./build-cron.ts";
import type { AutomationRow, ScheduleKind } from "./listed-automation.ts";
import { ScheduleBuilder } from "./schedule-builder.ts";
import { deviceTimezone } from "./timezones.ts";

/** How far ahead a new one-off is set. */
const ONE_OFF_DEFAULT_OFFSET_MS = 3_600_000;

/**
 * The dialog for a new automation, and for changes of one. What is typed outlasts the dialog and the page, until it
 * is saved or the user agrees that it may go.
 */
export class AutomationEditor {
  @observable accessor name = "";
  @observable accessor scheduleKind: ScheduleKind = "cron";
  /** The time of a one-off. */
  @observable accessor runAt: number | null = null;
  /** Null for the space's assistant. */
  @observable accessor agentId: string | null = null;
  readonly schedule = new ScheduleBuilder();
  readonly prompt = new ComposerInput();
  /** Whose dictations are those for the prompt of any form. */
  readonly promptOwnerId = "automation-prompt";
  readonly attachments: AttachmentTracker;

  @observable accessor isOpen = false;
  /** Null for a new automation. */
  @observable accessor editingId: string | null = null;
  @observable accessor isSaving = false;
  /** The user is asked whether the changes may go. */
  @observable accessor isDiscardAsked = false;
  /** The automation is switched on with the new time that it needs. */
  asksForTime = false;
  @observable private accessor error: string | null = null;
  private draftId = "";
  private readonly basis: AutomationBasis;
  /** The files that came with the form, each as it is stored. */
  private storedFiles: ChatFileRef[] = [];
  private readonly disposers = new Disposers();
  private readonly openDisposers = new Disposers();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly panel: AutomationPanel,
  ) {
    this.attachments = new AttachmentTracker(runtime, this.prompt, () => "");
    this.basis = new AutomationBasis(runtime, () => this.shownFields);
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

  // ---- the fields

  /** The assistant comes first. */
  @computed get agentOptions(): { value: string; label: string }[] {
    const { customAgents, spaceAssistant } = this.runtime.agents;
    return [spaceAssistant, ...customAgents].flatMap((agent) =>
      agent?.enabled ? { value: agent.id, label: agent.name } : [],
    );
  }

  get selectedAgentId(): string {
    return this.basis.livingAgentId(this.agentId) ?? this.runtime.agents.spaceAssistant?.id ?? "";
  }

  /** In which the schedule will run, as it stands in an open picker. The time of a one-off is that of the device. */
  @computed get timezone(): string {
    if (this.scheduleKind === "once") return deviceTimezone();
    const { draftValue, isOpen } = this.schedule;
    return this.basis.timezoneOf(isOpen ? draftValue : this.expression);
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

  // ---- the dialog

  @computed get canSubmit(): boolean {
    return !this.isSaving && this.obstacle() === null;
  }

  /** Why the last save has failed, or why there can be none with this schedule or these files. */
  get problem(): string | null {
    return this.error ?? this.scheduleObstacle() ?? this.uploadFailure();
  }

  get hasChanges(): boolean {
    return this.attachments.hasUnready || Object.keys(this.basis.changes).length > 0;
  }

  /** The names of the fields that are not as they are stored. */
  @computed get unsavedLabels(): string[] {
    return this.editingId ? changedLabels(this.basis.changes) : [];
  }

  /** A colleague's automation becomes the user's own with these changes. */
  get takesOver(): boolean {
    const { name: _, ...decisive } = this.basis.changes;
    const ownerId = this.panel.rowsById.get(this.editingId ?? "")?.user_id;
    return ownerId !== this.panel.userId && Object.keys(decisive).length > 0;
  }

  /** With what was typed for a new automation of this space and not saved. */
  openNew(agentId = "") {
    const blank = { ...blankAutomation, agent_id: this.storedAgentId(agentId) };
    this.open(`new:${this.runtime.space.currentSpaceId}`, blank);
  }

  /** With the changes that were typed and not saved. */
  openEdit(row: AutomationRow) {
    this.open(row.id, row, row.id);
  }

  /** For one whose time has passed: it runs again at the time that the user chooses. */
  @action openRevival(row: AutomationRow) {
    this.openEdit(row);
    this.asksForTime = true;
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
    const { audio } = this.runtime;
    // Its button would have it written down as it goes.
    if (audio.isActiveRecordingOwner(this.promptOwnerId)) audio.cancel();
    this.leave();
    this.drafts.remove(this.draftId);
    audio.forgetDraft(dictationsFor(this.draftId));
  }

  /** False when nothing was saved; `problem` says why. */
  @action async submit(): Promise<boolean> {
    if (this.isSaving) return false;
    // The time of a one-off may have passed since it was last looked at.
    this.error = this.obstacle();
    if (this.error) return false;
    const { draftId, drafts } = this;
    this.isSaving = true;
    const isSettled = await this.settle();
    const failure = isSettled
      ? await this.write().catch((error) => failureText(error) || t`Failed to create automation`)
      : null;
    runInAction(() => {
      this.isSaving = false;
      if (this.draftId !== draftId || !isSettled) return;
      if (failure) this.error = failure;
      else this.leave();
    });
    if (failure || !isSettled) return false;
    drafts.remove(draftId);
    return true;
  }

  private get drafts(): UnsentEntries<KeptChanges> {
    return this.runtime.unsent.entriesOf(`${this.runtime.session.user?.id}`, "automations");
  }

  @action private open(draftId: string, stored: StoredFields, editingId: string | null = null) {
    this.leave();
    const { drafts } = this;
    this.draftId = draftId;
    this.editingId = editingId;
    this.asksForTime = false;
    this.error = null;
    const { agent_id, ...draft } = drafts.get(draftId) ?? {};
    // A new automation is for the agent that it is opened for.
    this.show(stored, editingId && agent_id !== undefined ? { ...draft, agent_id } : draft);
    this.runtime.audio.openDraft(this.promptOwnerId, dictationsFor(draftId), this.prompt);
    this.isOpen = true;
    this.openDisposers.add(
      reaction(
        () => this.panel.rowsById.get(editingId ?? ""),
        (row) => row && this.follow(row),
      ),
      autorun(() => {
        const { before, changes } = this.basis;
        if (!this.hasChanges) drafts.remove(draftId);
        else drafts.put(draftId, { ...storedChanges(changes), before: before ?? undefined });
      }),
    );
  }

  /** A row, or a blank form, with changes in it. */
  private show(stored: StoredFields, { before, ...changes }: KeptChanges) {
    const { basis, prompt, runtime } = this;
    basis.defaultModelId = runtime.modelPreferences.getDefaultModelId();
    basis.stored = stored;
    const row = withChanges(stored, changes);
    const { files, modelId, prompt: text, ...shown } = parseAutomationConfig(row.config);
    this.name = row.name ?? "";
    this.agentId = row.agent_id;
    this.showSchedule(row);
    this.schedule.discardDraft();
    this.storedFiles = [];
    prompt.setup({
      ...shown,
      text,
      serializedText: text,
      files: this.attachmentsOf(files),
      selectedModelId: modelId ?? basis.defaultModelId,
      modeExplicit: true,
    });
    basis.begin(before);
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

  /** Takes over what was saved elsewhere, but for what the user has changed here. */
  @action private follow(row: StoredFields) {
    const { attachments, basis, prompt } = this;
    const news = basis.follow(row);
    if (news.name !== undefined) this.name = news.name;
    if (news.agent_id !== undefined) this.agentId = row.agent_id;
    if (changesSchedule(news)) this.showSchedule(row);

    const config = parseAutomationConfig(row.config);
    const isNew = (key: keyof ChatConfig) => key in (news.config ?? {});
    if (isNew("prompt")) prompt.setText(config.prompt);
    if (isNew("notification")) prompt.setNotificationPriority(config.notificationPriority);
    if (isNew("modelId")) prompt.selectedModelId = config.modelId ?? basis.defaultModelId;
    if (isNew("files") && !attachments.hasUnready) {
      prompt.clearFiles();
      prompt.applyOverrides({ files: this.attachmentsOf(config.files) });
    }
  }

  /** What was typed stays among the drafts. */
  @action private leave() {
    this.openDisposers.dispose();
    this.runtime.audio.closeDraft(this.promptOwnerId);
    this.isOpen = false;
    this.isDiscardAsked = false;
  }

  private get shownFields() {
    const { agentId, attachments, expression, name, prompt, runAt, scheduleKind: kind } = this;
    const { mode, modelId, notificationPriority, submitText } = prompt;
    const files = attachments.refs.map(
      (ref) => this.storedFiles.find(({ path }) => path === ref.path) ?? ref,
    );
    const config = { prompt: submitText, modelId, mode, files, notificationPriority };
    return { name, kind, expression, runAt, agentId, config };
  }

  @computed private get expression(): string {
    return plainExpression(this.schedule.value);
  }

  @computed private get neverRuns(): boolean {
    const { basis, expression } = this;
    return nextRunTime(expression, Date.now(), basis.timezoneOf(expression)) === null;
  }

  private storedAgentId(agentId: string): string | null {
    return agentId && agentId !== this.runtime.agents.spaceAssistant?.id ? agentId : null;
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

  private obstacle(): string | null {
    const { session, space } = this.runtime;
    if (!space.currentSpaceId) return t`Select a space first`;
    if (!session.user) return t`Log in to create automations`;
    if (!this.name.trim() || !this.prompt.submitText.trim()) return t`Name and prompt are required`;
    const lastingObstacle = this.scheduleObstacle() ?? this.uploadFailure();
    if (lastingObstacle) return lastingObstacle;
    return this.attachments.hasUnready ? t`Wait for attachments to finish uploading` : null;
  }

  /** Asks before it gives up what others have saved in the same place. False when that is refused. */
  private async settle(): Promise<boolean> {
    this.joinPrompts(mergeApart);
    while (true) {
      const { changedMeanwhile, storedFields } = this.basis;
      const names = changedLabels(changedMeanwhile);
      if (names.length === 0) return true;
      const hasTwoPrompts = changedMeanwhile.config?.prompt !== undefined;
      const answer = await this.runtime.choose({
        ...replaceQuestion(names),
        secondaryLabel: hasTwoPrompts ? t`Show both versions` : undefined,
      });
      if (answer === "secondary") this.joinPrompts(mergeTexts);
      if (answer !== "confirm") return false;
      runInAction(() => {
        this.basis.before = storedFields;
      });
    }
  }

  /** The prompt gets what others have written in other places of it. */
  @action private joinPrompts(join: typeof mergeApart) {
    const { before, changedMeanwhile, storedFields } = this.basis;
    if (!before || changedMeanwhile.config?.prompt === undefined) return;
    const newest = storedFields.config.prompt;
    const joined = join(before.config.prompt, this.prompt.submitText.trim(), newest);
    if (joined === null) return;
    this.prompt.setText(joined);
    this.basis.before = { ...before, config: { ...before.config, prompt: newest } };
  }

  /** Answers why nothing was written. */
  private async write(): Promise<string | null> {
    const { basis, draftId, editingId, runtime } = this;
    if (editingId) return this.update(editingId);
    const id = crypto.randomUUID();
    await insertSyncedRow(runtime, "automations", {
      id,
      space_id: runtime.space.currentSpaceId,
      user_id: runtime.session.user?.id ?? null,
      ...basis.fields,
      config: basis.changedConfig,
      enabled: 1,
      thread_id: null,
      consecutive_failures: 0,
      paused_at: null,
      pause_kind: null,
      last_run_at: null,
      last_error: null,
    });
    // What still has no text was said for this one, and not for the next new one.
    runtime.audio.renameDraft(dictationsFor(draftId), dictationsFor(id));
    return null;
  }

  /** Writes only what was changed here, for another window may have changed the rest. */
  private async update(id: string): Promise<string | null> {
    const { config, ...changes } = this.basis.changes;
    const patch: SqlRow = {
      ...changes,
      ...(config && { config: this.basis.changedConfig }),
      ...(this.asksForTime && { enabled: 1 }),
    };
    if (Object.keys(patch).length === 0) return null;
    const { rowsAffected } = await this.runtime.db.update("automations", patch, "id = ?", [id]);
    if (rowsAffected > 0) return null;
    runInAction(() => {
      this.editingId = null;
    });
    return t`This automation was deleted. You can create it again.`;
  }
}

/** The name under which the dictations for the prompt of a form are kept. */
function dictationsFor(draftId: string): string {
  return `automation:${draftId}`;
}
