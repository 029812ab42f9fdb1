import { action, observable, runInAction } from "mobx";
import { failureText } from "../../../ground/api/failure-text.ts";
import { SavedValue } from "./saved-value.ts";
import type { TypedText } from "./typed-text.ts";

interface TextRules {
  isSample(): boolean;
  stored(): string;
  /** What the field makes of each letter. */
  typed?(text: string): string;
  /** What is saved of a text. */
  finished(text: string): string;
  /** Why a text can't be saved. */
  obstacleTo?(text: string): string | null;
  save(text: string): Promise<void>;
}

/** A text of an app in the field in which its user changes it. */
export class EditedText {
  /** Why it could not be saved. */
  @observable private accessor failure: string | null = null;
  private readonly saved: SavedValue<string>;

  constructor(
    private readonly draft: TypedText,
    private readonly rules: TextRules,
  ) {
    this.saved = new SavedValue(rules.stored, rules.isSample);
  }

  get value(): string {
    return this.saved.value;
  }

  get isSaving(): boolean {
    return this.saved.isSaving;
  }

  /** What the field shows. */
  get input(): string {
    return this.draft.value ?? this.value;
  }

  /** Why the typed text is not saved. */
  get error(): string | null {
    return this.failure ?? (this.isChanged ? this.obstacle : null);
  }

  get canSave(): boolean {
    return !this.isSaving && this.isChanged && !this.obstacle;
  }

  @action type(text: string) {
    const typed = this.rules.typed?.(text) ?? text;
    this.draft.set(typed === this.value ? null : typed);
    this.failure = null;
  }

  @action reset() {
    this.draft.set(null);
    this.failure = null;
  }

  async save(): Promise<void> {
    if (!this.canSave) return;
    const text = this.rules.finished(this.input);
    try {
      await this.saved.save(text, () => this.rules.save(text));
      this.reset();
    } catch (error) {
      runInAction(() => {
        this.failure = failureText(error);
      });
    }
  }

  private get isChanged(): boolean {
    const text = this.rules.finished(this.input);
    return text !== "" && text !== this.value;
  }

  private get obstacle(): string | null {
    return this.rules.obstacleTo?.(this.rules.finished(this.input)) ?? null;
  }
}
