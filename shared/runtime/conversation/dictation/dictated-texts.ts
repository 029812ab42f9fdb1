/*
 * Takes recorded speech to its text through the "/transcribe" endpoint, and puts the text into the
 * input that its owner has open. An utterance enters `said` in transcribe, gets past the lock on
 * its kept recording, and runs through writeDown to either deliverTranscript or fail. What follows
 * a wait asks `said` whether the utterance is still there, so taking one out is how it gets called
 * off. Failed utterances stay in `said` until they are tried again or discarded, while their sound
 * stays in the kept recordings for a later page.
 */
import { t } from "@lingui/core/macro";
import { action } from "mobx";
import { isNetworkError } from "../../../http/network-error.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { CallError, readJsonResponse } from "../../ground/api/responses.ts";
import { untilWritingRests } from "../../ground/page/writing-pause.ts";
import type { AudioStore } from "./audio-store.ts";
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

/** The way from a recording to its text. */
export class DictatedTexts {
  readonly recordings: KeptRecordings;
  private readonly said = new Utterances();
  /** The toasts about failures, by their box, and those with an "Undo", by their own id. */
  private readonly offers = new Map<string | null, string>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly audio: AudioStore,
  ) {
    this.recordings = new KeptRecordings(runtime);
  }

  /** Texts that are still on their way are dropped. What was said until now is there when its draft is next opened. */
  close() {
    this.recordings.letGoOfAll();
    // An answer that comes after this finds its utterance gone, so it is neither delivered nor
    // shown as a failure, and its recording is not removed.
    this.said.clear();
    // The next user has not said it.
    for (const key of this.offers.keys()) this.withdrawOffer(key);
  }

  get all(): Utterance[] {
    return this.said.all;
  }

  /**
   * A failed utterance stays in the list but is no longer awaited, so it does not keep this true.
   */
  get isTranscribing(): boolean {
    return this.said.all.some((utterance) => this.said.isAwaited(utterance));
  }

  isTranscribingFor(ownerId: string): boolean {
    return this.said.all.some(
      (utterance) =>
        utterance.ownerId === ownerId &&
        this.said.isAwaited(utterance) &&
        this.audio.isDraftOpen(utterance),
    );
  }

  failureFor(input: object): FailedDictation | undefined {
    // Any utterance for the box will do here, failed or not: failureIn then looks through
    // everything that was said for that box.
    const utterance = this.said.all.find(
      (one) => this.targetFor(one)?.input === input && this.audio.isDraftOpen(one),
    );
    return utterance && this.failureIn(boxOf(utterance));
  }

  /** Has transcribed what has no text yet, also from earlier pages. */
  @action openDraft(ownerId: string, draft: string, input: NonNullable<TranscriptTarget["input"]>) {
    const known = this.audio.dictations().filter((dictation) => dictation.draft === draft);
    // Changes the objects in place, because transcriptions under way hold the same ones. Their
    // text then goes to the input that is open now.
    for (const dictation of known) {
      Object.assign(dictation, { ownerId, target: { ...dictation.target, input } });
    }
    this.tryAgain(draft);
    for (const kept of this.recordings.keptFor(draft)) {
      // What this page is recording or has already sent is kept on disk too. Without this check it
      // would be transcribed a second time.
      if (known.some(({ recordingId }) => recordingId === kept.recordingId)) continue;
      const sound = this.recordings.read(kept.recordingId);
      void this.transcribe({ ...kept, ownerId, target: { input }, sound });
    }
  }

  @action renameDraft(draft: string, name: string) {
    // Both places have to change: a text on its way looks at the draft in memory, and the next
    // page reads the name that was kept.
    for (const dictation of this.audio.dictations())
      if (dictation.draft === draft) dictation.draft = name;
    this.recordings.rename(draft, name);
  }

  forgetDraft(draft: string) {
    // Taken out first, so that an answer still on its way cannot bring the forgotten draft's text
    // back.
    for (const utterance of this.said.of(draft)) this.said.take(utterance);
    for (const { recordingId } of this.recordings.keptFor(draft)) {
      void this.recordings.remove(recordingId);
    }
  }

  async transcribe(utterance: Utterance): Promise<void> {
    // Entered before the lock is awaited, so the utterance counts as under way from the moment of
    // the call.
    this.said.add(utterance);
    const { recordingId } = utterance;
    const work = () => this.writeDown(utterance);
    // Without an id nothing was kept, so no other page can be at it and no lock is needed.
    if (!recordingId) return work();
    const isAlone = await this.recordings.whileAlone(recordingId, work);
    // Another page holds this recording and will write it down. Here the utterance would only wait
    // for a text that never comes.
    if (!isAlone) this.said.take(utterance);
  }

  withdrawOffer(key: string | null) {
    const toast = this.offers.get(key);
    if (toast) this.runtime.toast.dismiss(toast);
    this.offers.delete(key);
  }

  /** Resolves when the text is in its box, or there is none. */
  private async writeDown(utterance: Utterance): Promise<void> {
    try {
      const sound = await utterance.sound;
      if (!this.said.has(utterance)) return;
      // A missing sound gives no text but is no failure: deliverTranscript still takes the
      // utterance out, and removes its recording if the draft is open.
      const text = sound && (await this.callTranscribeApi(utterance, sound));
      if (text) {
        // Answers can overtake one another: when the second comes first, it waits here for the
        // first. An empty text inserts nothing and skips both waits.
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
    // Cuts the locale at its first hyphen, so "pt-BR" is sent as "pt".
    body.append("language", locale.currentLocale.replace(/-.*/, "").toLowerCase());
    if (prompt) body.append("prompt", prompt);
    const answer = api.fetch("/transcribe", { method: "POST", body });
    const { text } = await readJsonResponse<{ text?: string }>(
      answer,
      () => t`Transcription failed`,
    );
    return text ?? null;
  }

  private targetFor({ ownerId, target }: Dictation): TranscriptTarget | undefined {
    // The target registered now comes first. The one noted with the dictation lets a text still
    // reach an input that is no longer shown.
    return this.audio.targetOf(ownerId) ?? target;
  }

  @action private deliverTranscript(utterance: Utterance, text: string | null) {
    // If the draft is not open, this returns before the recording is removed, so openDraft finds
    // it later and has it transcribed again.
    if (!this.said.take(utterance) || !this.audio.isDraftOpen(utterance)) return;
    if (text) this.handOver(utterance, text);
    if (utterance.recordingId) void this.recordings.remove(utterance.recordingId);
  }

  private handOver(utterance: Utterance, text: string) {
    const { audio } = this;
    // The utterance has already been taken out, so isTranscribing speaks of the others only. The
    // owner is given up when nothing else is going on.
    if (!audio.isRecordingSessionVisible && !this.isTranscribing) audio.activeOwnerId = null;
    const { ownerId } = utterance;
    const target = this.targetFor(utterance);
    if (ownerId === null || !target) return audio.onTranscript?.(text);

    const { input } = target;
    // "hello" and then "world" give "hello world"; the first text in an empty input gets no blank
    // before it.
    if (input) input.setText(input.text ? `${input.text} ${text}` : text);
    else target.onTranscript?.(text);
    // Asking also uses up the request, so one request submits after one text and not after the
    // next.
    if (audio.cancelSubmitAfterTranscript(ownerId)) target.onSubmit?.();
  }

  /** What is not tried again now is when its draft is next opened. */
  @action private fail(utterance: Utterance, error: unknown) {
    if (!this.said.has(utterance)) return;
    const message = messageOf(error);
    // Noted even when the draft is closed, since openDraft tries again what has failed. Only the
    // message and the toast need an open draft.
    this.said.fail(utterance, message);
    if (!this.audio.isDraftOpen(utterance)) return;
    this.audio.error = message;
    this.offerAgain(utterance);
  }

  private failureIn(box: string | null): FailedDictation | undefined {
    const failures = this.said.of(box).map((one) => this.said.failureOf(one));
    // The latest failure speaks for the whole box, while trying again or discarding covers all its
    // failed utterances.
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
    const failure = this.audio.isDraftOpen(utterance) && this.failureIn(box);
    // A box with an input shows the failure itself, through failureFor, so a toast would tell it
    // twice.
    if (!failure || this.audio.targetOf(utterance.ownerId)?.input) return;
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

  private tryAgain(box: string | null) {
    for (const utterance of this.takeFailed(box)) void this.transcribe(utterance);
  }

  @action private discard(box: string | null, failure: string) {
    const discarded = this.takeFailed(box);
    const [first] = discarded;
    this.audio.error = null;
    // Nothing is left to undo when there were no failures, or when other windows have written all
    // of them down.
    if (!first) return;
    for (const { recordingId } of discarded) {
      if (recordingId) void this.recordings.remove(recordingId);
    }
    const undo = () => {
      for (const utterance of discarded) {
        if (utterance.recordingId) utterance.recordingId = this.recordings.putBack(utterance);
        // Undoing does not send anything. It restores the failure with its message, and the user
        // can then try again.
        this.said.fail(utterance, failure);
      }
      this.offerAgain(first);
    };
    const toast = this.runtime.toast.undo(t`Recording discarded`, undo);
    // Kept under its own id so that close can dismiss it as well, while a new failure of the same
    // box leaves it alone.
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
  if (!(error instanceof CallError)) return t`Transcription failed`;
  // Status 501 gets its own text because the service lacks a setting and trying again does not
  // help. Other call errors show the message they carry.
  const isUnset = error.status === 501;
  return isUnset ? t`Dictation needs the service's setting TRANSCRIPTION_MODEL.` : error.message;
}
