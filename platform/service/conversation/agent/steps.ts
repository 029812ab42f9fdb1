import type {
  FileEditInfo,
  JsonRecord,
  RequiredAction,
  TextSegmentType,
  ToolOutput,
} from "#shared/types/chat.ts";
import type { Reply } from "../turns/reply.ts";
import type { Playing } from "./player.ts";
import type { CallEffect, Surroundings } from "./surroundings.ts";

/** A segment of one of the text types, word by word. */
export interface TextStep {
  kind: "text";
  type: TextSegmentType;
  text: string | ((reply: Reply) => string);
  /** The pause after each word. */
  wordMs: number;
  /** The reply may end with the beginning of it, from a run that was cut off. */
  mayHaveBegun?: boolean;
}

export interface ToolStep {
  kind: "tool";
  name: string;
  input: JsonRecord;
  /** The part of the input that depends on what the steps before have left. */
  inputByThen?(surroundings: Surroundings): JsonRecord;
  /** The pause after each piece of the input. */
  pieceMs?: number;
  /** The call waits for the user before it runs. That ends a run. */
  ask?: Omit<RequiredAction, "toolCallId" | "toolName" | "expiresAt">;
  /** How long it runs. */
  ms?: number;
  result?: ToolOutput | ((surroundings: Surroundings) => ToolOutput);
  meta?: JsonRecord;
  fileEdit?: FileEditInfo;
  /** What the call does, for a tool that only its own script makes real. */
  carryOut?(surroundings: Surroundings): CallEffect | Promise<CallEffect>;
  /** As `carryOut`, for what takes its time. A failure is that of the call. */
  work?(surroundings: Surroundings): Promise<void>;
  /** With it the call fails. */
  error?: string;
  /** What of the call's input the service knows better than who has written it. Rules look at it. */
  facts?: JsonRecord;
  /** What the user allows with it for the rest of the turn, if it has to ask for their device. */
  permission?: string;
  /** What would happen, for a question to the user. */
  consequence?: string;
  /** What the user can store to be asked no more for it, in words that a question ends with. */
  lastingRules?: string;
  /** It was given up, which is no failure. */
  isCancelled?: boolean;
  /** A page of the user runs it, and tells the result. */
  isOnDevice?: boolean;
  /** What is wrong all the same, once the page has done its part. */
  flaw?(): Promise<string | null>;
  /** When it fails, only the last step of the script still makes sense. */
  isNeeded?: boolean;
  /** The thread that it starts. */
  child?: ChildThread;
}

export interface ChildThread {
  title: string;
  message: string;
  /** A checklist in markdown. */
  taskPlan?: string;
  /** In place of the agent that starts it. */
  agentId?: string;
}

/** The turn ends as failed. When the user lets it go on, the steps after this one are played. */
export interface FailStep {
  kind: "fail";
  code: string;
  message: string;
  isOutage?: boolean;
  /** Whoever reads the turn loses the line first. */
  dropsLine?: boolean;
}

export interface WaitStep {
  kind: "wait";
  ms: number;
}

/** The words of a model, which writes them into the reply as they come. */
export interface AnswerStep {
  kind: "answer";
  read(): Playing;
}

/** Changes something around the thread, of which the reply tells nothing. */
export interface ArrangeStep {
  kind: "arrange";
  arrange(surroundings: Surroundings): void | Promise<void>;
}

/** The links of the reply, saved with it. */
export interface LinksStep {
  kind: "links";
  links: unknown[];
}

/** A system message is written behind the turn when it is complete. */
export interface NoticeStep {
  kind: "notice";
  text: string;
  context?: JsonRecord;
}

/** Finished turns are written behind this one when it is complete. */
export interface HistoryStep {
  kind: "history";
  turns: number;
  /** What the reply of each holds; turns count from 1. */
  answer(turn: number): HistorySegment[];
}

export type HistorySegment =
  | { type: TextSegmentType; text: string }
  | { type: "tool_call"; name: string; input: JsonRecord; result: ToolOutput };

export type Step =
  | TextStep
  | ToolStep
  | AnswerStep
  | FailStep
  | WaitStep
  | ArrangeStep
  | LinksStep
  | NoticeStep
  | HistoryStep;

/**
 * What the agent does for one message. The same message always gives the same steps, so a turn is
 * taken up again from no more than the place of its step.
 */
export type Script = Step[];
