import { plural, t } from "@lingui/core/macro";
import { action, computed, observable, when } from "mobx";
import type { ThreadMode } from "../../../types/chat.ts";
import { hasMentionLinks } from "../../../url/parse-mention-link.ts";
import type { PendingFile } from "../../files/thread-files.ts";
import {
  type NotificationPriority,
  notificationPriorityOf,
} from "../../workspace/preferences/notification-priority.ts";
import { DEFAULT_MODEL_ID } from "../models/model-ids.ts";
import {
  DEFAULT_THREAD_MODE,
  isThreadModeEnabled,
  nextThreadMode,
  normalizeThreadMode,
} from "../thread/thread-mode.ts";

/** Never changed in place. */
export interface ComposerAttachment extends PendingFile {
  status: NonNullable<PendingFile["status"]>;
  /** From 0 to 100. */
  progress: number;
  errorMessage?: string;
}

export interface ComposerFields {
  text?: string;
  serializedText?: string | null;
  files?: readonly ComposerAttachment[];
  label?: string | null;
  editTargetMessageId?: string;
  selectedModelId?: string;
  modelExplicit?: boolean;
  mode?: ThreadMode;
  modeExplicit?: boolean;
  notificationPriority?: NotificationPriority;
}

export interface InputContent {
  text: string;
  files: readonly ComposerAttachment[];
}

interface ComposerCallbacks {
  onModeChange?(mode: ThreadMode): void;
}

/** One text box with its attachments, and the model and mode that were chosen for it. */
export class ComposerInput {
  @observable accessor text = "";
  /** The editor's markdown; null when the text was set directly. */
  @observable accessor serializedText: string | null = null;
  @observable accessor error: string | null = null;
  /** The text of the send that is under way or has failed. */
  @observable accessor lastFailedContent: string | null = null;
  @observable accessor selectedModelId = "";
  /** The user has chosen the model, so what the thread says no longer changes it. */
  @observable accessor modelExplicit = false;
  @observable accessor mode: ThreadMode = DEFAULT_THREAD_MODE;
  @observable accessor modeExplicit = false;
  @observable accessor notificationPriority: NotificationPriority = "default";
  @observable accessor label: string | null = null;
  @observable accessor editTargetMessageId: string | null = null;
  /** Counts the requests to put the caret at the end. */
  @observable accessor focusEndRequestId = 0;
  /** The user has written in the box since it was last emptied. */
  isTyped = false;
  readonly draftPhotoUris = observable.set<string>();

  private readonly files = observable.map<string, ComposerAttachment>({}, { deep: false });
  /** What was chosen when the photo picker opened. */
  private readonly baselinePhotoUris = observable.set<string>();
  private callbacks: ComposerCallbacks = {};
  /** What was in the box at each Enter that has waited for pictures. */
  private readonly leaving = new Set<InputContent>();

  @computed get pendingFiles(): ComposerAttachment[] {
    return [...this.files.values()];
  }

  get hasFiles(): boolean {
    return this.files.size > 0;
  }

  /** A picture is still being converted or scaled, so its bytes are not yet those to send. */
  get isPreparingFiles(): boolean {
    return this.pendingFiles.some(({ status, uri }) => status === "pending" && !uri);
  }

  get content(): InputContent {
    return { text: this.submitText, files: this.pendingFiles };
  }

  get submitText(): string {
    return this.serializedText ?? this.text;
  }

  @computed get hasContent(): boolean {
    return this.hasFiles || this.submitText.trim() !== "";
  }

  @computed get hasMentions(): boolean {
    return hasMentionLinks(this.serializedText) || hasMentionLinks(this.text);
  }

  get modelId(): string {
    return this.selectedModelId || DEFAULT_MODEL_ID;
  }

  get submitMode(): ThreadMode | null {
    return this.modeExplicit ? normalizeThreadMode(this.mode) : null;
  }

  get showModePill(): boolean {
    return this.mode === "ask" && isThreadModeEnabled("ask");
  }

  get notification(): { priority: NotificationPriority } {
    return { priority: this.notificationPriority };
  }

  get inputPlaceholder(): string {
    const count = this.files.size;
    if (count === 0 || this.submitText) return t`Ask anything`;
    return plural(count, { one: "Attached # file", other: "Attached # files" });
  }

  @computed get draftPhotoUrisList(): string[] {
    return [...this.draftPhotoUris];
  }

  @computed get hasDraftPhotoDiff(): boolean {
    const { draftPhotoUrisList: draft, baselinePhotoUris: baseline } = this;
    return draft.length !== baseline.size || draft.some((uri) => !baseline.has(uri));
  }

  configure(callbacks: ComposerCallbacks) {
    this.callbacks = callbacks;
  }

  @action setText(text: string) {
    this.text = text;
    this.serializedText = null;
  }

  /** For what the user writes, as opposed to a text that is put into the box. */
  @action type(text: string) {
    this.setText(text);
    this.isTyped = true;
  }

  /** For what was written before the box could take it. */
  typeOn(words: string) {
    if (words) this.type(this.submitText + words);
  }

  @action setRichDisplayText(text: string) {
    this.text = text;
  }

  @action setSerializedText(text: string | null) {
    this.serializedText = text;
  }

  @action setLabel(label: string | null) {
    this.label = label;
  }

  @action requestFocusEnd() {
    this.focusEndRequestId++;
  }

  @action setError(error: string | null) {
    this.error = error;
  }

  @action setLastFailedContent(text: string | null) {
    this.lastFailedContent = text;
  }

  @action dismissError() {
    this.error = null;
    this.lastFailedContent = null;
  }

  @action setModelId(id: string) {
    this.selectedModelId = id;
    this.modelExplicit = true;
  }

  @action loadModelId(id: string | null | undefined) {
    if (id && !this.modelExplicit) this.selectedModelId = id;
  }

  @action setMode(mode: ThreadMode) {
    this.setModeFromPeer(mode);
    this.callbacks.onModeChange?.(this.mode);
  }

  /** For a choice that was made elsewhere, and is not to be told back. */
  @action setModeFromPeer(mode: ThreadMode) {
    this.mode = normalizeThreadMode(mode);
    this.modeExplicit = true;
  }

  @action loadMode(mode: ThreadMode) {
    if (!this.modeExplicit) this.mode = normalizeThreadMode(mode);
  }

  cycleMode() {
    this.setMode(nextThreadMode(this.mode));
  }

  clearMode() {
    this.setMode(DEFAULT_THREAD_MODE);
  }

  @action setNotificationPriority(priority: NotificationPriority) {
    this.notificationPriority = notificationPriorityOf({ priority });
  }

  @action loadNotificationPriority(priority: unknown) {
    const known = notificationPriorityOf({ priority });
    if (known === priority) this.notificationPriority = known;
  }

  @action addFile(file: ComposerAttachment) {
    this.files.set(file.id, file);
  }

  @action removeFile(id: string) {
    this.files.delete(id);
  }

  @action clearFiles() {
    this.files.clear();
  }

  @action updateFile(id: string, patch: Partial<ComposerAttachment>) {
    const file = this.files.get(id);
    if (file) this.files.set(id, { ...file, ...patch });
  }

  updateFileStatus(id: string, patch: Partial<ComposerAttachment>) {
    this.updateFile(id, patch);
  }

  @action toggleDraftPhoto(uri: string) {
    if (!this.draftPhotoUris.delete(uri)) this.draftPhotoUris.add(uri);
  }

  /** Begins with those of the photos that are attached. */
  @action initDraftPhotos(photos: readonly { uri: string }[]) {
    const offered = new Set(photos.map(({ uri }) => uri));
    const attached = this.pendingFiles.flatMap(({ previewUrl }) =>
      previewUrl && offered.has(previewUrl) ? previewUrl : [],
    );
    this.draftPhotoUris.replace(attached);
    this.baselinePhotoUris.replace(attached);
  }

  /** Replaces the content; model, mode and priority stay unless they are given. */
  @action setup(fields: ComposerFields) {
    this.clearContent();
    this.applyOverrides(fields);
  }

  /** Sets what is given, and adds the files. */
  @action applyOverrides({ files = [], notificationPriority, ...fields }: ComposerFields) {
    const given = Object.entries(fields).filter(([, value]) => value !== undefined);
    Object.assign(this, Object.fromEntries(given));
    if (notificationPriority) this.setNotificationPriority(notificationPriority);
    for (const file of files) this.addFile(file);
  }

  /** Takes back what could not be sent, in front of whatever has been written since. */
  @action restore(text: string, files: readonly ComposerAttachment[], editedId: string | null) {
    this.editTargetMessageId = editedId;
    this.setText([text, this.submitText].filter(Boolean).join("\n\n"));
    this.files.replace([...files, ...this.pendingFiles].map((file) => [file.id, file]));
  }

  /** What the box holds now, once its pictures are prepared, less what is taken out before that. */
  async prepared(): Promise<InputContent> {
    const { content } = this;
    this.leaving.add(content);
    await when(() => !this.isPreparingFiles);
    content.files = this.pendingFiles.filter(isAmong(content.files));
    return content;
  }

  /** Leaves what was added since. */
  @action takeOut(content: InputContent) {
    this.leaving.delete(content);
    for (const later of this.leaving) Object.assign(later, contentWithout(later, content));
    const added = contentWithout(this.content, content);
    this.reset();
    if (added.text) this.type(added.text);
    for (const file of added.files) this.addFile(file);
  }

  @action reset() {
    this.clearContent();
    this.editTargetMessageId = null;
    this.initDraftPhotos([]);
  }

  private clearContent() {
    this.setText("");
    this.isTyped = false;
    this.clearFiles();
    this.dismissError();
    this.label = null;
  }
}

/** The user may be behind the blank of a word, which stays. */
export function contentWithout({ text, files }: InputContent, taken: InputContent): InputContent {
  return {
    text: text.replace(taken.text, "").trimStart(),
    files: files.filter((file) => !isAmong(taken.files)(file)),
  };
}

function isAmong(files: readonly ComposerAttachment[]) {
  return ({ id }: ComposerAttachment) => files.some((file) => file.id === id);
}
