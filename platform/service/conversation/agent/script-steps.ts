import type { TurnProgress } from "../turns/turn-ledger.ts";
import type { StepSource } from "./step-source.ts";
import type { Script, Step, ToolStep } from "./steps.ts";

/** Plays a script from the place that the turn has reached. */
export class ScriptSteps implements StepSource {
  readonly outlastsRestart = false;
  private cutOff: Step | null = null;

  constructor(
    private readonly script: Script,
    private readonly progress: TurnProgress,
  ) {}

  get played(): readonly Step[] {
    return this.script.slice(0, this.progress.step);
  }

  beginRun(): void {
    const { script, progress } = this;
    // A restart ends a run in the middle of a step; a failure of the script, before one.
    const hasFailed = script[progress.step - 1]?.kind === "fail";
    this.cutOff = (!hasFailed && script[progress.step]) || null;
  }

  next(): Step | null {
    const step = this.script[this.progress.step] ?? null;
    return step?.kind === "text" && step === this.cutOff ? { ...step, mayHaveBegun: true } : step;
  }

  noteFailure({ isNeeded }: ToolStep): void {
    if (isNeeded) this.progress.step = Math.max(this.progress.step, this.script.length - 2);
  }

  save(): void {}
}
