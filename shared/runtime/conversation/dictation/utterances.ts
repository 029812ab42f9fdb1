import { action, observable, when } from "mobx";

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

/** A dictation whose recording has begun. */
export interface Utterance extends Dictation {
  saidAt: number;
  sound: Promise<Blob | null>;
}

type Progress =
  | "awaited"
  /** It has its text, and waits for its turn. */
  | "written"
  /** Its text may still come, and holds up no other one. */
  | "overdue"
  | { failure: string };

/** All that was said and is in no box yet: for each box a list, oldest first. */
export class Utterances {
  /** As long as a text waits for that of what was said before it. */
  static readonly patienceMs = 15_000;

  private readonly progress = observable.map<Utterance, Progress>(undefined, { deep: false });

  get all(): Utterance[] {
    return [...this.progress.keys()];
  }

  of(box: string | null): Utterance[] {
    const said = this.all.filter((utterance) => boxOf(utterance) === box);
    return said.sort((one, other) => one.saidAt - other.saidAt);
  }

  has(utterance: Utterance): boolean {
    return this.progress.has(utterance);
  }

  isAwaited(utterance: Utterance): boolean {
    const progress = this.progress.get(utterance);
    return progress === "awaited" || progress === "written";
  }

  failureOf(utterance: Utterance): string | undefined {
    const progress = this.progress.get(utterance);
    return typeof progress === "object" ? progress.failure : undefined;
  }

  @action add(utterance: Utterance) {
    this.progress.set(utterance, "awaited");
  }

  @action fail(utterance: Utterance, failure: string) {
    this.progress.set(utterance, { failure });
  }

  /** Answers whether it was still there. */
  @action take(utterance: Utterance): boolean {
    return this.progress.delete(utterance);
  }

  @action clear() {
    this.progress.clear();
  }

  /** For one that has its text. It comes after those that were said before it, unless they take much longer. */
  async untilItsTurn(utterance: Utterance): Promise<void> {
    if (!this.has(utterance)) return;
    this.set(utterance, "written");
    const line = () => this.of(boxOf(utterance));
    const passing = setTimeout(() => {
      const earlier = line().slice(0, line().indexOf(utterance));
      for (const late of earlier)
        if (this.progress.get(late) === "awaited") this.set(late, "overdue");
    }, Utterances.patienceMs);
    await when(
      () => !this.has(utterance) || line().find((one) => this.isAwaited(one)) === utterance,
    );
    clearTimeout(passing);
  }

  @action private set(utterance: Utterance, progress: Progress) {
    this.progress.set(utterance, progress);
  }
}

/** One draft may be shown by several owners, one after another. */
export function boxOf({ draft, ownerId }: Dictation): string | null {
  return draft ?? ownerId;
}
