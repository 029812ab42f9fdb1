import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, runInAction } from "mobx";
import type { NewerText } from "../../../types/changes.ts";
import { newerTextText } from "../changes/restore-warning.ts";

export type EditResendChoice = "cancel" | "keep" | "revert";

interface PendingEditChoice {
  messageId: string;
  hasChanges: boolean;
  /** Sends the edit, once the user agrees. */
  submit(): unknown;
  /** What others have written since, which goes only when the user says so again. */
  newerText?: NewerText;
}

/** Has the files as they were before a message, or answers what others have written since. */
type RevertFiles = (messageId: string, options: { force: boolean }) => Promise<NewerText | null>;

/** Asks what becomes of later questions, and of changes to files, before the edit of a message is sent. */
export class EditResend {
  @observableRef accessor pending: PendingEditChoice | null = null;
  @observable accessor isBusy = false;

  constructor(private readonly revertFiles: RevertFiles) {}

  @computed get prompt() {
    if (!this.pending) return null;
    const { hasChanges, newerText } = this.pending;
    const description = hasChanges
      ? t`Submitting from previous message will revert file changes to before this message and clear the messages after this one.`
      : t`Submitting from previous message will clear the messages after this one.`;
    return {
      title: t`Submit from previous message?`,
      description: newerText ? newerTextText("undo", newerText) : description,
      hasChanges,
      cancelLabel: t`Cancel`,
      submitLabel: t`Submit`,
      keepLabel: t`Don't revert`,
      revertLabel: newerText ? t`Revert anyway` : t`Revert`,
      discardsOthers: newerText !== undefined,
      busy: this.isBusy,
    };
  }

  @action ask(choice: PendingEditChoice) {
    this.pending = choice;
  }

  /** The edit has ended. */
  @action drop(messageId: string) {
    if (this.pending?.messageId === messageId) this.pending = null;
  }

  /** When the files cannot be reverted, the question stays; when others have written since, it says so. */
  async resolve(choice: EditResendChoice): Promise<void> {
    const { pending } = this;
    if (!pending || this.isBusy) return;
    if (choice === "revert" && !(await this.revert(pending))) return;
    runInAction(() => {
      this.pending = null;
    });
    if (choice !== "cancel") await pending.submit();
  }

  @action private async revert(pending: PendingEditChoice): Promise<boolean> {
    const force = pending.newerText !== undefined;
    this.isBusy = true;
    try {
      const newerText = await this.revertFiles(pending.messageId, { force });
      if (!newerText) return true;
      runInAction(() => {
        if (this.pending === pending) this.pending = { ...pending, newerText };
      });
      return false;
    } catch {
      return false;
    } finally {
      runInAction(() => {
        this.isBusy = false;
      });
    }
  }
}
