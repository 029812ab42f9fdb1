import type { TurnFailure } from "#shared/types/chat.ts";
import type { RunEnd } from "../conversation/turns/turn-recorder.ts";

const stopped: TurnFailure = { text: "Stopped before it was done" };

/** Null for a run that is over and done. */
export function failureOfRun({ error, outcome }: RunEnd): TurnFailure | null {
  return outcome === "stopped" ? stopped : (error ?? null);
}

/** Neither a Stop nor a model that is away says anything against the automation. */
export function isAtFault(failure: TurnFailure): boolean {
  return failure !== stopped && !failure.isOutage;
}
