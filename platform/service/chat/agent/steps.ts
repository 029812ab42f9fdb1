import type {
  JsonRecord,
  RequiredAction,
  TextSegmentType,
  ToolOutput,
} from "#shared/types/chat.ts";

/** What a step can find out while it is played. */
export interface Surroundings {
  /** Looks for words in the threads of the user. */
  search(words: string): ToolOutput;
}

/** A segment of one of the text types, word by word. */
export interface TextStep {
  kind: "text";
  type: TextSegmentType;
  text: string;
  /** The pause after each word. */
  wordMs: number;
}

export interface ToolStep {
  kind: "tool";
  name: string;
  input: JsonRecord;
  /** The pause after each piece of the input. */
  pieceMs?: number;
  /** The call waits for the user before it runs. That ends a run. */
  ask?: Omit<RequiredAction, "toolCallId" | "toolName">;
  /** How long it runs. */
  ms?: number;
  result?: ToolOutput | ((surroundings: Surroundings) => ToolOutput);
  /** With it the call fails. */
  error?: string;
  /** It was given up, which is no failure. */
  isCancelled?: boolean;
}

/** The turn ends as failed. When the user lets it go on, the steps after this one are played. */
export interface FailStep {
  kind: "fail";
  code: string;
  message: string;
  /** Whoever reads the turn loses the line first. */
  dropsLine?: boolean;
}

/** Finished turns are written behind this one when it is complete. */
export interface HistoryStep {
  kind: "history";
  turns: number;
}

/** The space gets these items at the top of its drive when the turn is complete. */
export interface DriveStep {
  kind: "drive";
  items: { name: string; type: "file" | "folder" }[];
}

export type Step = TextStep | ToolStep | FailStep | HistoryStep | DriveStep;

/**
 * What the agent does for one message. The same message always gives the same steps, so a turn is
 * taken up again from no more than the place of its step.
 */
export type Script = Step[];
