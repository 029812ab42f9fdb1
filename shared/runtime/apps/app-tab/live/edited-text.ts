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
  isAllowed?(text: string): boolean;
  save(text: string): Promise<void>;
}

/** A text of an app in the field in which its user changes it. */
export class EditedText {
  /** Why it could not be saved. */
  @observable accessor error: string | null = null;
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

  get canSave(): boolean {
    const text = this.rules.finished(this.input);
    const isAllowed = this.rules.isAllowed?.(text) ?? true;
    return !this.isSaving && text !== "" && text !== this.value && isAllowed;
  }

  @action type(text: string) {
    const typed = this.rules.typed?.(text) ?? text;
    this.draft.set(typed === this.value ? null : typed);
    this.error = null;
  }

  @action reset() {
    this.draft.set(null);
    this.error = null;
  }

  async save(): Promise<void> {
    if (!this.canSave) return;
    const text = this.rules.finished(this.input);
    try {
      await this.saved.save(text, () => this.rules.save(text));
      this.reset();
    } catch (error) {
      runInAction(() => {
        this.error = failureText(error);
      });
    }
  }
}
