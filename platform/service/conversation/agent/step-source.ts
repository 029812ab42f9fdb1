import type { Step, ToolStep } from "./steps.ts";

/** Where the steps of a turn come from: a script knows them all, a model is asked for each. */
export interface StepSource {
  /** It goes on by itself when the service was restarted meanwhile. */
  readonly outlastsRestart: boolean;
  /** The steps that are over, as far as something is written with the reply for them. */
  readonly played: readonly Step[];
  /** The turn begins, or goes on after a question or a failure. */
  beginRun(): void;
  /** The step to play now; null behind the last one. */
  next(): Step | null;
  /** The call of this step has failed, or was blocked. */
  noteFailure(step: ToolStep): void;
  /** Writes what it needs after a restart, in one transaction with the draft of the reply. */
  save(): void;
}
