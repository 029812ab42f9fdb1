import { t } from "@lingui/core/macro";
import { action, observable, observableRef, runInAction } from "mobx";
import { isNetworkError } from "../../../http/network-error.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { KeptRecordings } from "./kept-recordings.ts";

/** Where the text of an owner's dictation goes. */
export interface TranscriptTarget {
  /** The text is appended to it. */
  input?: { text: string; setText(text: string): void };
  /** Gets the text where there is no input. */
  onTranscript?(text: string): void;
  onSubmit?(): void;
  /** What the talk is about, which helps the service with names. */
  getTranscriptionPrompt?(): string | null | undefined;
}

/** One recording, from the press of its button to its text. */
export interface Dictation {
  ownerId: string | null;
  /** The owner's target at the start, for when its view has gone by the time the text comes. */
  target?: TranscriptTarget;
  /** The name of the stored draft that the text belongs to, if there is one. */
  draft?: string;
  /** Under which its sound is kept for that. */
  recordingId?: string;
}

/** A dictation without a text, told where it was for. */
export interface FailedDictation {
  message: string;
  tryAgain(): void;
}

/** The service has no model that listens. */
class UnheardError extends Error {}

/** The state of the page's dictation, the "Voice input", and the way from a recording to its text. It records nothing itself. */
export class AudioStore implements RuntimeModule {
  /** Long enough to get back to it. What has no box to get back to is offered until the user has decided. */
  static readonly retryOfferMs = 30_000;
  /** The first question about a permission takes a third as long as the start of all stores. */
  static readonly warmAfterMs = 3_000;

  @observable accessor isRecording = false;
  /** The microphone is being opened. */
  @observable accessor isPending = false;
  @observable accessor isWarming = false;
  /** Whose dictation began last, until its text is delivered. */
  @observable accessor activeOwnerId: string | null = null;
  @observable accessor error: string | null = null;
  /** From 0 to 1, oldest first. The window keeps the length that its reader gives it. */
  @observableRef accessor levels: readonly number[] = [];
  /** Gets a text whose owner has no target. */
  onTranscript: ((text: string) => void) | null = null;

  /** The next recording need not wait for the text of the last one. */
  private readonly transcribing = observable.set<Dictation>([], { deep: false });
  /** By the input that was to get the text, until the next one for it, or a press on "Dismiss". */
  private readonly failures = observable.map<object, FailedDictation>(undefined, { deep: false });
  /** The toasts that offer to try again. */
  private readonly offers = new Set<string>();
  private readonly transcriptTargets = new Map<string, TranscriptTarget>();
  private readonly submitAfterTranscript = new Set<string>();
  /** The name under which an owner's text is stored. */
  private readonly drafts = new Map<string, string>();
  protected readonly recordings: KeptRecordings;
  private warmUp: Promise<void> | null = null;
  private warmTimer?: ReturnType<typeof setTimeout>;

  constructor(protected readonly runtime: AppRuntime) {
    this.recordings = new KeptRecordings(runtime);
  }

  init() {
    this.warmTimer = setTimeout(() => this.warm().catch(() => {}), AudioStore.warmAfterMs);
  }

  close() {
    clearTimeout(this.warmTimer);
  }

  get isWarm(): boolean {
    return false;
  }

  get isTranscribing(): boolean {
    return this.transcribing.size > 0;
  }

  get isRecordingSessionVisible(): boolean {
    return this.isRecording || this.isPending;
  }

  isActiveRecordingOwner(ownerId: string): boolean {
    return this.activeOwnerId === ownerId && this.isRecordingSessionVisible;
  }

  isTranscribingFor(ownerId: string): boolean {
    return [...this.transcribing].some((dictation) => dictation.ownerId === ownerId);
  }

  failureFor(input: object): FailedDictation | undefined {
    return this.failures.get(input);
  }

  @action dismissFailure(input: object) {
    this.failures.delete(input);
  }

  /** @param _target for an owner without a registered one. */
  async start(_ownerId?: string, _target?: TranscriptTarget): Promise<void> {}

  /** Ends the recording and has it transcribed. */
  stop() {}

  /** Ends the recording and drops it. */
  cancel() {}

  @action async warm(): Promise<void> {
    if (this.isWarm) return;
    this.isWarming = true;
    this.warmUp ??= this.warmPlatform().finally(
      action(() => {
        this.isWarming = false;
        this.warmUp = null;
      }),
    );
    return this.warmUp;
  }

  registerTranscriptTarget(ownerId: string, target: TranscriptTarget): Disposer {
    this.transcriptTargets.set(ownerId, target);
    return () => {
      if (this.transcriptTargets.get(ownerId) === target) this.transcriptTargets.delete(ownerId);
      this.submitAfterTranscript.delete(ownerId);
    };
  }

  /** For an owner whose input is replaced while a text is still to come. */
  redirectDictations(ownerId: string, input: TranscriptTarget["input"]) {
    for (const dictation of this.dictations()) {
      if (dictation.ownerId !== ownerId || !this.isDraftOpen(dictation)) continue;
      dictation.target = { ...dictation.target, input };
    }
  }

  /** Keeps what is said for a draft, and has transcribed what an earlier page has left. */
  openDraft(ownerId: string, draft: string, input: NonNullable<TranscriptTarget["input"]>) {
    this.drafts.set(ownerId, draft);
    this.redirectDictations(ownerId, input);
    for (const recordingId of this.recordings.idsOf(draft)) {
      const dictation = { ownerId, target: { input }, draft, recordingId };
      void this.transcribe(dictation, this.recordings.read(recordingId));
    }
  }

  requestSubmitAfterTranscript(ownerId: string) {
    this.submitAfterTranscript.add(ownerId);
  }

  cancelSubmitAfterTranscript(ownerId: string) {
    this.submitAfterTranscript.delete(ownerId);
  }

  @action setError(message: string) {
    this.error = message;
    this.runtime.toast.error(message);
  }

  @action clearError() {
    this.error = null;
  }

  @action setLevels(levels: readonly number[]) {
    this.levels = levels;
  }

  /** Texts that are still on their way are dropped. */
  @action resetState() {
    this.isRecording = false;
    this.isPending = false;
    this.isWarming = false;
    this.activeOwnerId = null;
    this.error = null;
    this.levels = [];
    this.failures.clear();
    this.transcribing.clear();
    // The next user has not said it.
    for (const toast of this.offers) this.runtime.toast.dismiss(toast);
    this.offers.clear();
  }

  protected async warmPlatform(): Promise<void> {}

  /** Dictations whose text has not come yet. */
  protected dictations(): Dictation[] {
    return [...this.transcribing];
  }

  /** The name of the stored draft that an owner's text belongs to. */
  protected draftOf(ownerId: string | null): string | undefined {
    return this.drafts.get(ownerId ?? "");
  }

  protected targetOf(ownerId: string | null): TranscriptTarget | undefined {
    return ownerId === null ? undefined : this.transcriptTargets.get(ownerId);
  }

  @action protected async transcribe(
    dictation: Dictation,
    sound: Promise<Blob | null>,
  ): Promise<void> {
    this.transcribing.add(dictation);
    const shownInput = this.targetOf(dictation.ownerId)?.input;
    if (shownInput) this.failures.delete(shownInput);
    const { recordingId } = dictation;
    const work = async () => {
      try {
        const audio = await sound;
        if (!this.transcribing.has(dictation)) return;
        const text = audio && (await this.callTranscribeApi(dictation, audio));
        this.deliverTranscript(dictation, text);
      } catch (error) {
        this.fail(dictation, sound, error);
      }
    };
    if (!recordingId) return work();
    const isAlone = await this.recordings.whileAlone(recordingId, work);
    if (!isAlone) runInAction(() => this.transcribing.delete(dictation));
  }

  private async callTranscribeApi(dictation: Dictation, audio: Blob): Promise<string | null> {
    const { api, locale, space } = this.runtime;
    if (!space.currentSpaceId) return null;
    const target = this.targetOf(dictation.ownerId) ?? dictation.target;
    const prompt = target?.getTranscriptionPrompt?.();
    const body = new FormData();
    body.append("audio", audio, "recording.webm");
    body.append("spaceId", space.currentSpaceId);
    body.append("language", locale.currentLocale.replace(/-.*/, "").toLowerCase());
    if (prompt) body.append("prompt", prompt);
    const answer = await api.fetch("/transcribe", { method: "POST", body });
    if (answer.status === 501) throw new UnheardError();
    return (await readJsonResponse<{ text?: string }>(answer)).text ?? null;
  }

  /** False once its owner has gone on with another draft. The sound is kept until this one is opened again. */
  private isDraftOpen({ ownerId, draft }: Dictation): boolean {
    return draft === undefined || draft === this.draftOf(ownerId);
  }

  @action private deliverTranscript(dictation: Dictation, text: string | null) {
    if (!this.transcribing.delete(dictation) || !this.isDraftOpen(dictation)) return;
    if (dictation.recordingId) void this.recordings.remove(dictation.recordingId);
    if (!text) return;
    if (!this.isRecordingSessionVisible && !this.isTranscribing) this.activeOwnerId = null;
    const { ownerId } = dictation;
    const target = this.targetOf(ownerId) ?? dictation.target;
    if (ownerId === null || !target) return this.onTranscript?.(text);

    const { input } = target;
    if (input) input.setText(input.text ? `${input.text} ${text}` : text);
    else target.onTranscript?.(text);
    if (this.submitAfterTranscript.delete(ownerId)) target.onSubmit?.();
  }

  /** What is not tried again now is when its draft is next opened. */
  @action private fail(dictation: Dictation, sound: Promise<Blob | null>, error: unknown) {
    if (!this.transcribing.delete(dictation) || !this.isDraftOpen(dictation)) return;
    const { recordingId } = dictation;
    const tryAgain = () => {
      // Another window may have had more luck.
      if (recordingId && !this.recordings.has(recordingId)) return;
      void this.transcribe(dictation, sound);
    };
    const message = failureOf(error);
    this.error = message;
    const input = this.targetOf(dictation.ownerId)?.input;
    if (input) {
      this.failures.set(input, { message, tryAgain });
      return;
    }
    const offer = this.runtime.toast.custom({
      message,
      type: "error",
      duration: dictation.target?.onTranscript ? Number.POSITIVE_INFINITY : AudioStore.retryOfferMs,
      actions: [{ id: "retry", label: t`Try again`, primary: true, onClick: tryAgain }],
      isOwnOffer: true,
    });
    this.offers.add(offer);
  }
}

function failureOf(error: unknown): string {
  if (isNetworkError(error)) return t`Couldn't reach the server`;
  return error instanceof UnheardError
    ? t`Dictation needs the service's setting TRANSCRIPTION_MODEL.`
    : t`Transcription failed`;
}
