import { action, observable, observableRef } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { LatePart } from "../../ground/stores/late-part.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { loadLateCode } from "../../load-late-code.ts";
import type { DictatedTexts, FailedDictation } from "./dictated-texts.ts";
import type { Dictation, TranscriptTarget } from "./utterances.ts";

/** The state of the page's dictation, the "Voice input". It records nothing itself, and `texts` writes down what was said. */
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

  /** They come with the first recording, be it one that an earlier page has left. */
  protected readonly texts: LatePart<DictatedTexts>;
  private readonly transcriptTargets = observable.map<string, TranscriptTarget>(
    {},
    { deep: false },
  );
  private readonly submitAfterTranscript = new Set<string>();
  /** The name under which an owner's text is stored. */
  private readonly drafts = observable.map<string, string>();
  private warmUp: Promise<void> | null = null;
  private warmTimer?: ReturnType<typeof setTimeout>;

  constructor(protected readonly runtime: AppRuntime) {
    this.texts = new LatePart(async () => {
      const { DictatedTexts } = await loadLateCode();
      return new DictatedTexts(runtime, this);
    });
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
    return this.texts.current?.isTranscribing ?? false;
  }

  get isRecordingSessionVisible(): boolean {
    return this.isRecording || this.isPending;
  }

  isActiveRecordingOwner(ownerId: string): boolean {
    return this.activeOwnerId === ownerId && this.isRecordingSessionVisible;
  }

  isTranscribingFor(ownerId: string): boolean {
    return this.texts.current?.isTranscribingFor(ownerId) ?? false;
  }

  failureFor(input: object): FailedDictation | undefined {
    return this.texts.current?.failureFor(input);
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
    if (target.input) this.withdrawOffer(ownerId);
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
    this.withTexts((texts) => {
      if (this.draftOf(ownerId) === draft) texts.openDraft(ownerId, draft, input);
    });
  }

  /** What was said for it waits until it is opened again. */
  @action closeDraft(ownerId: string) {
    this.withdrawOffer(ownerId);
    this.drafts.delete(ownerId);
  }

  /** For one whose box goes on under another name. */
  renameDraft(draft: string, name: string) {
    this.withTexts((texts) => texts.renameDraft(draft, name));
  }

  /** For a draft that the user has given up. */
  forgetDraft(draft: string) {
    this.withTexts((texts) => texts.forgetDraft(draft));
  }

  requestSubmitAfterTranscript(ownerId: string) {
    this.submitAfterTranscript.add(ownerId);
  }

  /** Answers whether it was requested. */
  cancelSubmitAfterTranscript(ownerId: string): boolean {
    return this.submitAfterTranscript.delete(ownerId);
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
    this.texts.close();
  }

  /** Those whose text has not come yet. */
  dictations(): Dictation[] {
    return this.texts.current?.all ?? [];
  }

  /** The name of the stored draft that an owner's text belongs to. */
  draftOf(ownerId: string | null): string | undefined {
    return this.drafts.get(ownerId ?? "");
  }

  /** False once its owner has gone on with another draft. The sound is kept until this one is opened again. */
  isDraftOpen({ ownerId, draft }: Dictation): boolean {
    return draft === undefined || draft === this.draftOf(ownerId);
  }

  targetOf(ownerId: string | null): TranscriptTarget | undefined {
    return ownerId === null ? undefined : this.transcriptTargets.get(ownerId);
  }

  protected async warmPlatform(): Promise<void> {}

  private withdrawOffer(ownerId: string) {
    this.texts.current?.withdrawOffer(this.draftOf(ownerId) ?? ownerId);
  }

  /** Nothing was said before the texts are there, but for what earlier pages have left. */
  private withTexts(change: (texts: DictatedTexts) => void) {
    const { session, unsent } = this.runtime;
    if (this.texts.current) return change(this.texts.current);
    const left = unsent.entriesOf(`${session.user?.id}`, "recordings");
    // Without its code, that waits for the next page.
    if (left.ids().length > 0) this.texts.open().then(change, () => {});
  }
}
