import { t } from "@lingui/core/macro";
import { action, autorun, computed, observable, reaction, runInAction } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { mergeApart, mergeTexts } from "../../files/open-file/content/merge-texts.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { insertSyncedRow } from "../../ground/db/synced-rows.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { replaceQuestion } from "../../ground/unsent/replace-question.ts";
import type { UnsentEntries } from "../../ground/unsent/unsent-entries.ts";
import {
  blankAutomation,
  changedLabels,
  type KeptChanges,
  type StoredFields,
  storedChanges,
} from "./automation-changes.ts";
import { AutomationForm } from "./automation-basis.ts";
import type { AutomationPanel } from "./automation-panel.ts";
import type { AutomationRow } from "./listed-automation.ts";

/**
 * The dialog for a new automation, and for changes of one. What is typed outlasts the dialog and the page, until it
 * is saved or the user agrees that it may go.
 */
export class AutomationEditor extends AutomationForm {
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
  private readonly disposers = new Disposers();
  private readonly openDisposers = new Disposers();

  constructor(
    runtime: AppRuntime,
    private readonly panel: AutomationPanel,
  ) {
    super(runtime);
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

  @computed get canSubmit(): boolean {
    return !this.isSaving && this.obstacle() === null;
  }

  /** Why the last save has failed, or why there can be none with this schedule or these files. */
  get problem(): string | null {
    return this.error ?? this.scheduleObstacle() ?? this.uploadFailure();
  }

  get hasChanges(): boolean {
    return this.attachments.hasUnready || Object.keys(this.changes).length > 0;
  }

  /** The names of the fields that are not as they are stored. */
  @computed get unsavedLabels(): string[] {
    return this.editingId ? changedLabels(this.changes) : [];
  }

  /** A colleague's automation becomes the user's own with these changes. */
  get takesOver(): boolean {
    const { name: _, ...decisive } = this.changes;
    const ownerId = this.panel.rowsById.get(this.editingId ?? "")?.user_id;
    return ownerId !== this.panel.userId && Object.keys(decisive).length > 0;
  }

  /** With what was typed for a new automation of this space and not saved. */
  openNew(agentId = "") {
    const { space, userPreferences } = this.runtime;
    this.open(`new:${space.currentSpaceId}`, {
      ...blankAutomation,
      agent_id: this.storedAgentId(agentId),
      config: JSON.stringify({ notification: userPreferences.notification }),
    });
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
    this.leave();
    this.drafts.remove(this.draftId);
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
    this.runtime.userPreferences.setNotificationPriority(notificationPriority);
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
    this.begin(stored, editingId && agent_id !== undefined ? { ...draft, agent_id } : draft);
    this.isOpen = true;
    this.openDisposers.add(
      reaction(
        () => this.panel.rowsById.get(editingId ?? ""),
        (row) => row && this.follow(row),
      ),
      autorun(() => {
        const { before, changes } = this;
        if (!this.hasChanges) drafts.remove(draftId);
        else drafts.put(draftId, { ...storedChanges(changes), before: before ?? undefined });
      }),
    );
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

  /** Asks before it gives up what others have saved in the same place. False when that is refused. */
  private async settle(): Promise<boolean> {
    this.joinPrompts(mergeApart);
    while (true) {
      const { changedMeanwhile, storedFields } = this;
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
        this.before = storedFields;
      });
    }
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
      config: this.changedConfig,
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
    const { config, ...changes } = this.changes;
    const patch: SqlRow = {
      ...changes,
      ...(config && { config: this.changedConfig }),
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
