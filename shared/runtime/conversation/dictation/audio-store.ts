import { t } from "@lingui/core/macro";
import { action, observable, observableRef } from "mobx";
import { isNetworkError } from "../../../http/network-error.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import { untilWritingRests } from "../../ground/page/writing-pause.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { KeptRecordings } from "./kept-recordings.ts";
import {
  boxOf,
  type Dictation,
  type TranscriptTarget,
  type Utterance,
  Utterances,
} from "./utterances.ts";

/** All that was said for a box and could not be written down. */
export interface FailedDictation {
  message: string;
  tryAgain(): void;
  discard(): void;
}

/** The service has no model that listens. */
class UnheardError extends Error {}

/** The state of the page's dictation, the "Voice input", and the way from a recording to its text. It records nothing itself. */
export class AudioStore implements RuntimeModule {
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

  private readonly said = new Utterances();
  /** The toasts about failures, by their box, and those with an "Undo", by their own id. */
  private readonly offers = new Map<string | null, string>();
  private readonly transcriptTargets = observable.map<string, TranscriptTarget>(
    {},
    { deep: false },
  );
  private readonly submitAfterTranscript = new Set<string>();
  /** The name under which an owner's text is stored. */
  private readonly drafts = observable.map<string, string>();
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
    return this.said.all.some((utterance) => this.said.isAwaited(utterance));
  }

  get isRecordingSessionVisible(): boolean {
    return this.isRecording || this.isPending;
  }

  isActiveRecordingOwner(ownerId: string): boolean {
    return this.activeOwnerId === ownerId && this.isRecordingSessionVisible;
  }

  isTranscribingFor(ownerId: string): boolean {
    return this.said.all.some(
      (utterance) =>
        utterance.ownerId === ownerId &&
        this.said.isAwaited(utterance) &&
        this.isDraftOpen(utterance),
    );
  }

  failureFor(input: object): FailedDictation | undefined {
    const utterance = this.said.all.find(
      (one) => this.targetFor(one)?.input === input && this.isDraftOpen(one),
    );
    return utterance && this.failureIn(boxOf(utterance));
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

  @action registerTranscriptTarget(ownerId: string, target: TranscriptTarget): Disposer {
    this.transcriptTargets.set(ownerId, target);
    // The box tells of its failure itself.
    if (target.input) this.withdrawOffer(this.draftOf(ownerId) ?? ownerId);
    return action(() => {
      if (this.transcriptTargets.get(ownerId) === target) this.transcriptTargets.delete(ownerId);
      this.submitAfterTranscript.delete(ownerId);
    });
  }

  /** For an owner whose input is replaced while a text is still to come. */
  redirectDictations(ownerId: string, input: TranscriptTarget["input"]) {
    for (const dictation of this.dictations()) {
      if (dictation.ownerId !== ownerId || !this.isDraftOpen(dictation)) continue;
      dictation.target = { ...dictation.target, input };
    }
  }

  /** Keeps what is said for a draft, and has transcribed what has no text yet, also from earlier pages. */
  @action openDraft(ownerId: string, draft: string, input: NonNullable<TranscriptTarget["input"]>) {
    this.closeDraft(ownerId);
    this.drafts.set(ownerId, draft);
    const known = this.dictations().filter((dictation) => dictation.draft === draft);
    for (const dictation of known) {
      Object.assign(dictation, { ownerId, target: { ...dictation.target, input } });
    }
    this.tryAgain(draft);
    for (const kept of this.recordings.keptFor(draft)) {
      if (known.some(({ recordingId }) => recordingId === kept.recordingId)) continue;
      const sound = this.recordings.read(kept.recordingId);
      void this.transcribe({ ...kept, ownerId, target: { input }, sound });
    }
  }

  /** What was said for it waits until it is opened again. */
  @action closeDraft(ownerId: string) {
    this.withdrawOffer(this.draftOf(ownerId) ?? ownerId);
    this.drafts.delete(ownerId);
  }

  /** For one whose box goes on under another name. */
  @action renameDraft(draft: string, name: string) {
    for (const dictation of this.dictations())
      if (dictation.draft === draft) dictation.draft = name;
    this.recordings.rename(draft, name);
  }

  /** For a draft that the user has given up. */
  forgetDraft(draft: string) {
    for (const utterance of this.said.of(draft)) this.said.take(utterance);
    for (const { recordingId } of this.recordings.keptFor(draft)) {
      void this.recordings.remove(recordingId);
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
    this.said.clear();
    // The next user has not said it.
    for (const key of this.offers.keys()) this.withdrawOffer(key);
  }

  protected async warmPlatform(): Promise<void> {}

  /** Dictations whose text has not come yet. */
  protected dictations(): Dictation[] {
    return this.said.all;
  }

  /** The name of the stored draft that an owner's text belongs to. */
  protected draftOf(ownerId: string | null): string | undefined {
    return this.drafts.get(ownerId ?? "");
  }

  protected targetOf(ownerId: string | null): TranscriptTarget | undefined {
    return ownerId === null ? undefined : this.transcriptTargets.get(ownerId);
  }

  protected async transcribe(utterance: Utterance): Promise<void> {
    this.said.add(utterance);
    const { recordingId } = utterance;
    const work = () => this.writeDown(utterance);
    if (!recordingId) return work();
    const isAlone = await this.recordings.whileAlone(recordingId, work);
    if (!isAlone) this.said.take(utterance);
  }

  /** Resolves when the text is in its box, or there is none. */
  private async writeDown(utterance: Utterance): Promise<void> {
    try {
      const sound = await utterance.sound;
      if (!this.said.has(utterance)) return;
      const text = sound && (await this.callTranscribeApi(utterance, sound));
      if (text) {
        await this.said.untilItsTurn(utterance);
        await untilWritingRests();
      }
      this.deliverTranscript(utterance, text);
    } catch (error) {
      this.fail(utterance, error);
    }
  }

  private async callTranscribeApi(utterance: Utterance, sound: Blob): Promise<string | null> {
    const { api, locale, space } = this.runtime;
    if (!space.currentSpaceId) return null;
    const prompt = this.targetFor(utterance)?.getTranscriptionPrompt?.();
    const body = new FormData();
    body.append("audio", sound, "recording.webm");
    body.append("spaceId", space.currentSpaceId);
    body.append("language", locale.currentLocale.replace(/-.*/, "").toLowerCase());
    if (prompt) body.append("prompt", prompt);
    const answer = await api.fetch("/transcribe", { method: "POST", body });
    if (answer.status === 501) throw new UnheardError();
    return (await readJsonResponse<{ text?: string }>(answer)).text ?? null;
  }

  private targetFor({ ownerId, target }: Dictation): TranscriptTarget | undefined {
    return this.targetOf(ownerId) ?? target;
  }

  /** False once its owner has gone on with another draft. The sound is kept until this one is opened again. */
  private isDraftOpen({ ownerId, draft }: Dictation): boolean {
    return draft === undefined || draft === this.draftOf(ownerId);
  }

  @action private deliverTranscript(utterance: Utterance, text: string | null) {
    if (!this.said.take(utterance) || !this.isDraftOpen(utterance)) return;
    if (text) this.handOver(utterance, text);
    if (utterance.recordingId) void this.recordings.remove(utterance.recordingId);
  }

  private handOver(utterance: Utterance, text: string) {
    if (!this.isRecordingSessionVisible && !this.isTranscribing) this.activeOwnerId = null;
    const { ownerId } = utterance;
    const target = this.targetFor(utterance);
    if (ownerId === null || !target) return this.onTranscript?.(text);

    const { input } = target;
    if (input) input.setText(input.text ? `${input.text} ${text}` : text);
    else target.onTranscript?.(text);
    if (this.submitAfterTranscript.delete(ownerId)) target.onSubmit?.();
  }

  /** What is not tried again now is when its draft is next opened. */
  @action private fail(utterance: Utterance, error: unknown) {
    if (!this.said.has(utterance)) return;
    const message = messageOf(error);
    this.said.fail(utterance, message);
    if (!this.isDraftOpen(utterance)) return;
    this.error = message;
    this.offerAgain(utterance);
  }

  private failureIn(box: string | null): FailedDictation | undefined {
    const failures = this.said.of(box).map((one) => this.said.failureOf(one));
    const message = failures.findLast((failure) => failure !== undefined);
    if (message === undefined) return;
    return {
      message,
      tryAgain: () => this.tryAgain(box),
      discard: () => this.discard(box, message),
    };
  }

  /** Tells of a failure that no box shows. */
  private offerAgain(utterance: Utterance) {
    const box = boxOf(utterance);
    const failure = this.isDraftOpen(utterance) && this.failureIn(box);
    if (!failure || this.targetOf(utterance.ownerId)?.input) return;
    this.withdrawOffer(box);
    const toast = this.runtime.toast.custom({
      message: failure.message,
      type: "error",
      duration: Number.POSITIVE_INFINITY,
      actions: [
        { id: "retry", label: t`Try again`, primary: true, onClick: failure.tryAgain },
        { id: "discard", label: t`Discard recording`, onClick: failure.discard },
      ],
      isOwnOffer: true,
    });
    this.offers.set(box, toast);
  }

  private withdrawOffer(key: string | null) {
    const toast = this.offers.get(key);
    if (toast) this.runtime.toast.dismiss(toast);
    this.offers.delete(key);
  }

  private tryAgain(box: string | null) {
    for (const utterance of this.takeFailed(box)) void this.transcribe(utterance);
  }

  @action private discard(box: string | null, failure: string) {
    const discarded = this.takeFailed(box);
    const [first] = discarded;
    this.error = null;
    if (!first) return;
    for (const { recordingId } of discarded) {
      if (recordingId) void this.recordings.remove(recordingId);
    }
    const undo = () => {
      for (const utterance of discarded) {
        if (utterance.recordingId) utterance.recordingId = this.recordings.putBack(utterance);
        this.said.fail(utterance, failure);
      }
      this.offerAgain(first);
    };
    const toast = this.runtime.toast.undo(t`Recording discarded`, undo);
    this.offers.set(toast, toast);
  }

  /** But for what another window has had written down meanwhile. */
  private takeFailed(box: string | null): Utterance[] {
    this.withdrawOffer(box);
    const failed = this.said.of(box).filter((utterance) => this.said.failureOf(utterance));
    for (const utterance of failed) this.said.take(utterance);
    return failed.filter(({ recordingId }) => !recordingId || this.recordings.has(recordingId));
  }
}

function messageOf(error: unknown): string {
  if (isNetworkError(error)) return t`Couldn't reach the server`;
  return error instanceof UnheardError
    ? t`Dictation needs the service's setting TRANSCRIPTION_MODEL.`
    : t`Transcription failed`;
}
