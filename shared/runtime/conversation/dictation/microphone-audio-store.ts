/*
 * Takes a dictation from the opening of the microphone to its end, and then hands it to
 * DictatedTexts for its text. start notes the dictation in `opening`, record turns it into
 * `recording`, and stop or cancel end either state through endRecording. Both fields also serve as
 * marks: work that comes back late compares its own object with them, and does nothing to a newer
 * dictation when they differ.
 */
import { t } from "@lingui/core/macro";
import { action, observable, runInAction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { fetchCode, MissingCodeError } from "../../ground/page/fetch-code.ts";
import { AudioStore } from "./audio-store.ts";
import type { DictatedTexts } from "./dictated-texts.ts";
import type { Microphone } from "./microphone.ts";
import type { Dictation, Utterance } from "./utterances.ts";

const loadMicrophone = () => fetchCode(() => import("./microphone.ts"));

interface Recording extends Utterance {
  microphone: Microphone;
  texts: DictatedTexts;
}

/** Records the dictations of a page, one at a time. The microphone is held only while it does. */
export class MicrophoneAudioStore extends AudioStore {
  /** Every other frame of a usual screen. */
  static readonly levelEveryMs = 25;

  @observable accessor hasCheckedMicrophonePermission = false;
  /** The dictation whose microphone is being opened, unless it was called off. */
  private opening: Dictation | null = null;
  private recording: Recording | null = null;

  constructor(
    runtime: AppRuntime,
    private readonly open = async () => (await loadMicrophone()).openMicrophone(),
  ) {
    super(runtime);
  }

  /** Runs at a sign-out too, and leaves the store ready for the next user. */
  @action override close() {
    super.close();
    this.endRecording();
    this.resetState();
  }

  override get isWarm(): boolean {
    return this.hasCheckedMicrophonePermission && !this.isRecordingSessionVisible;
  }

  @action override async start(
    ownerId?: string,
    target = this.targetOf(ownerId ?? null),
  ): Promise<void> {
    // One dictation at a time: a second start is ignored while one is opening or recording.
    if (this.isRecordingSessionVisible) return;
    this.activeOwnerId = ownerId ?? null;
    this.isPending = true;
    const dictation = { ownerId: this.activeOwnerId, target };
    // A new object for each start, so even two starts by the same owner can be told apart after
    // the waits below.
    this.opening = dictation;
    try {
      const texts = await this.texts.open();
      const microphone = await this.open();
      if (this.opening === dictation) this.record(dictation, microphone, texts);
      else microphone.release();
    } catch (error) {
      // A refusal that comes after the dictation was called off is not shown.
      if (this.opening === dictation) this.refuse(error);
    }
  }

  @action override stop() {
    // Read before endRecording clears the field, or there would be nothing left to transcribe.
    const { recording } = this;
    this.endRecording();
    if (recording) void recording.texts.transcribe(recording);
  }

  @action override cancel() {
    // While the microphone is still opening there is no recording, so both are undefined and
    // nothing is removed.
    const { recordingId, texts } = this.recording ?? {};
    this.endRecording();
    if (recordingId) void texts?.recordings.remove(recordingId);
  }

  /** Does not wait for a microphone that still opens: the browser's question may never be answered. */
  @action private endRecording() {
    this.recording?.microphone.release();
    this.recording = null;
    this.opening = null;
    this.isPending = false;
    this.isRecording = false;
    this.levels = [];
  }

  protected override async warmPlatform(): Promise<void> {
    await Promise.all([loadMicrophone(), navigator.permissions?.query({ name: "microphone" })]);
    runInAction(() => {
      this.hasCheckedMicrophonePermission = true;
    });
  }

  override dictations(): Dictation[] {
    // concat adds nothing for the empty array, so the list grows by one dictation at most.
    return super.dictations().concat(this.recording ?? this.opening ?? []);
  }

  @action private refuse(error: unknown) {
    this.opening = null;
    this.isPending = false;
    if (error instanceof MissingCodeError) return this.setError(error.message);
    const isThere = (error as Error).name !== "NotFoundError";
    this.setError(isThere ? t`Microphone access denied` : t`No microphone found`);
  }

  @action private record(dictation: Dictation, microphone: Microphone, texts: DictatedTexts) {
    this.opening = null;
    this.isPending = false;
    const draft = this.draftOf(dictation.ownerId);
    // Without a draft there is nothing to file the sound under, so it is not kept and lives only
    // on this page.
    const recordingId = draft === undefined ? undefined : crypto.randomUUID();
    try {
      const sound = microphone.record((piece) => {
        if (recordingId) texts.recordings.add(recordingId, piece);
      });
      const saidAt = Date.now();
      this.recording = { ...dictation, microphone, texts, draft, recordingId, saidAt, sound };
      // KeptRecordings ignores pieces of an id that has not begun, so this has to come before the
      // first piece does.
      if (recordingId) texts.recordings.begin(recordingId, this.recording);
    } catch (error) {
      microphone.release();
      return this.setError(
        (error instanceof Error && error.message) || t`Failed to start recording`,
      );
    }
    this.isRecording = true;
    this.error = null;
    const { recording } = this;
    // When the microphone is unplugged, what was said until then counts.
    void recording.sound.then(() => this.recording === recording && this.stop());
    // Minus infinity as the last reading makes the first frame due at once.
    this.followLevel(recording, Number.NEGATIVE_INFINITY);
  }

  private followLevel(recording: Recording, readAt: number) {
    this.runtime.scheduleFrame(() => {
      if (this.recording !== recording) return;
      const now = performance.now();
      // At 60 frames a second the first frame after a reading comes after about 17 ms and is
      // skipped; the second, at about 33 ms, is due.
      const isDue = now - readAt >= MicrophoneAudioStore.levelEveryMs;
      if (isDue) this.setLevels([...this.levels.slice(1), recording.microphone.readLevel()]);
      this.followLevel(recording, isDue ? now : readAt);
    });
  }
}
