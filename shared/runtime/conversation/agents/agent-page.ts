import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, runInAction, when } from "mobx";
import { noneOfThem } from "../../../types/agent-access.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { awaitDialog } from "../../ground/page/await-dialog.ts";
import { fetchCommandCode } from "../../ground/page/fetch-code.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { UnsentEntries } from "../../ground/unsent/unsent-entries.ts";
import { ChatAppChannels } from "../../workspace/onboarding/chat-app-channels.ts";
import { type AccessOption, AccessOptions } from "./access-options.ts";
import { type AgentForm, agentProfileToForm, isAgentFormComplete } from "./agent-form.ts";
import type { AgentView } from "./agent-view.ts";
import { editAgent } from "./agent-writes.ts";
import { type ProfileEdits, settleProfile } from "./settle-profile.ts";

/** What an agent may use. */
export type AgentAccessKind = "apps" | "skills" | "computers" | "browsers";

const accessFields = {
  apps: "appInstallationIds",
  skills: "skillIds",
  computers: "computerIds",
  browsers: "browserProfileIds",
} as const;

/** What the agent has of these while its list is empty. */
const all = "all";

/** Changes that outlast the page, with what was stored when each of them began. */
type KeptEdits = Partial<AgentForm> & { before?: Partial<AgentForm> };

/** The local database tells of its own writes long before. */
const newsTimeoutMs = 1000;

/**
 * The page of one agent. Its profile is edited in a form and saved as a whole; its model and what it may use are
 * saved at once, and leave the form as it is.
 */
export class AgentPage {
  /** The changed fields only: all others follow what is stored. */
  @observableRef accessor edits: Partial<AgentForm> = {};
  @observable accessor isEditing = false;
  @observable accessor isSaving = false;
  @observable accessor error: string | null = null;
  /** What the open dialog is about. */
  @observable accessor accessDialog: AgentAccessKind | null = null;
  readonly channels: ChatAppChannels;
  /** What was stored when the user began to change it. */
  private before: Partial<AgentForm> = {};
  private readonly options: AccessOptions;
  private lastWrite: Promise<unknown> = Promise.resolve();
  private stopLooking: Disposer | null = null;

  constructor(
    readonly runtime: AppRuntime,
    readonly agentId: string,
  ) {
    this.options = new AccessOptions(runtime);
    this.channels = new ChatAppChannels(this);
  }

  init() {
    this.takeUpDraft();
    this.stopLooking = this.drafts.onFound(this.agentId, () => this.takeUpDraft());
  }

  /** What was typed stays among the drafts. */
  close() {
    this.stopLooking?.();
    this.channels.dispose();
  }

  /** Null also once it is deleted. */
  @computed get agent(): AgentView | null {
    const agent = this.runtime.agents.agentById(this.agentId);
    return agent?.deletedAt ? null : agent;
  }

  @computed get values(): AgentForm | null {
    return this.agent && { ...agentProfileToForm(this.agent), ...this.edits };
  }

  get isDirty(): boolean {
    return this.agent !== null && Object.keys(this.edits).length > 0;
  }

  get canSave(): boolean {
    return (
      this.isDirty && !this.isSaving && this.values !== null && isAgentFormComplete(this.values)
    );
  }

  /** Null for the model of the space. */
  @computed get modelLabel(): string | null {
    return this.options.models.find(({ id }) => id === this.values?.modelId)?.label ?? null;
  }

  /** In the order in which the agent was given them, without those that are gone. */
  enabledAccess(kind: AgentAccessKind): AccessOption[] {
    if (this.hasAll(kind)) return [optionOfAll()];
    const options = new Map(this.options[kind].map((option) => [option.id, option]));
    return this.idsOf(kind).flatMap((id) => options.get(id) ?? []);
  }

  /** For its dialog. Where there is nothing else to choose, "All" is no choice. */
  accessChoices(kind: AgentAccessKind) {
    const options = this.options[kind];
    if (options.length === 0) return { added: [], available: [] };
    const enabled = new Set(this.idsOf(kind));
    const others = options.filter(({ id }) => !enabled.has(id));
    const isAllMissing = hasOptionOfAll(kind) && !this.hasAll(kind);
    const available = isAllMissing ? [optionOfAll(), ...others] : others;
    return { added: this.enabledAccess(kind), available };
  }

  @action startEditing() {
    this.isEditing = true;
  }

  @action setField<Field extends keyof AgentForm>(field: Field, value: AgentForm[Field]) {
    if (this.agent && !(field in this.edits)) {
      this.before = { ...this.before, [field]: agentProfileToForm(this.agent)[field] };
    }
    this.setEdits({ before: this.before, edits: { ...this.edits, [field]: value } });
  }

  @action discard() {
    this.edits = {};
    this.before = {};
    this.error = null;
    this.isEditing = false;
    this.drafts.remove(this.agentId);
  }

  async save(): Promise<void> {
    if (!this.canSave) return;
    runInAction(() => {
      this.isSaving = true;
    });
    const isAgreed = await this.settle();
    const { agent, edits } = this;
    const isSaved = isAgreed && (await this.write(() => edits));
    // Until the page hears of the row, it would show the old texts once more.
    if (isSaved) await when(() => this.agent !== agent, { timeout: newsTimeoutMs }).catch(() => {});
    runInAction(() => {
      this.isSaving = false;
      // The avatar can be changed meanwhile.
      if (isSaved && this.edits === edits) this.discard();
    });
  }

  async setModel(modelId: string): Promise<void> {
    await this.write(() => ({ modelId }));
  }

  @action setAccessDialog(kind: AgentAccessKind | null) {
    this.accessDialog = kind;
  }

  async setAccess(kind: AgentAccessKind, id: string, isEnabled: boolean): Promise<void> {
    const field = accessFields[kind];
    await this.write((stored) => {
      const others = stored[field].filter((other) => other !== id && other !== noneOfThem);
      if (isEnabled) return { [field]: id === all ? [] : [...others, id] };
      const isEmptied =
        hasOptionOfAll(kind) && !this.options[kind].some((option) => others.includes(option.id));
      return { [field]: isEmptied ? [...others, noneOfThem] : others };
    });
  }

  connectApp() {
    this.setAccessDialog(null);
    this.runtime.customize.open("connections");
  }

  /** Shows the agent's conversation. */
  async message(): Promise<void> {
    await this.attempt(() => this.runtime.agents.message(this.agentId));
  }

  async newAutomation(): Promise<void> {
    const { automations } = this.runtime;
    const fetching = fetchCommandCode(this.runtime, () => automations.openPanel());
    await awaitDialog(this.runtime, fetching, ({ editor }) => editor.openNew(this.agentId));
  }

  /** Answers whether the changes are to be saved. */
  private async settle(): Promise<boolean> {
    const { agent, before, edits } = this;
    if (!agent) return true;
    const stored = agentProfileToForm(agent);
    const settled = await settleProfile(this.runtime, { before, edits }, stored);
    // The avatar can be changed meanwhile.
    if (this.edits === edits) this.setEdits(settled);
    return settled.isAgreed;
  }

  @action private setEdits({ before, edits }: ProfileEdits) {
    this.edits = edits;
    this.before = before;
    this.error = null;
    this.drafts.put(this.agentId, { ...edits, before });
  }

  private get drafts(): UnsentEntries<KeptEdits> {
    return this.runtime.unsent.entriesOf(`${this.runtime.session.user?.id}`, "profiles");
  }

  /** Of skills those that are deleted don't count. */
  private hasAll(kind: AgentAccessKind): boolean {
    const ids = this.idsOf(kind);
    if (kind === "computers") return ids.length === 0;
    const known = [noneOfThem, ...this.runtime.agents.skillRows.map(({ id }) => String(id))];
    return kind === "skills" && !known.some((id) => ids.includes(id));
  }

  private idsOf(kind: AgentAccessKind): readonly string[] {
    return this.agent?.[accessFields[kind]] ?? [];
  }

  @action private takeUpDraft() {
    const draft = this.drafts.get(this.agentId);
    if (!draft || this.isDirty) return;
    const { before = {}, ...edits } = draft;
    this.before = before;
    this.edits = edits;
    this.isEditing = true;
  }

  /** One after another, so that each begins with what the one before has left. */
  private write(edit: (stored: AgentForm) => Partial<AgentForm>): Promise<boolean> {
    const { agentId, lastWrite, runtime } = this;
    const write = this.attempt(async () => {
      await lastWrite;
      await editAgent(runtime, agentId, edit);
    });
    this.lastWrite = write;
    return write;
  }

  /** A failure is told on the page. */
  @action private async attempt(work: () => Promise<unknown>): Promise<boolean> {
    this.error = null;
    const failure = await work().then(() => null, failureText);
    runInAction(() => {
      this.error = failure;
    });
    return failure === null;
  }
}

function optionOfAll(): AccessOption {
  return { id: all, label: t({ message: "All", context: "skills or computers" }) };
}

/** The service asks these lists, and takes an empty one for all that the space has. */
function hasOptionOfAll(kind: AgentAccessKind): boolean {
  return kind === "skills" || kind === "computers";
}
