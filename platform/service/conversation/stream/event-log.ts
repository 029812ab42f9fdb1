import { randomUUID } from "node:crypto";
import type {
  ChatStreamPayloads,
  NumberedPayloads,
  RequiredAction,
  TurnFailure,
  UnnumberedPayloads,
} from "#shared/types/chat.ts";

/** An event, ready to be sent. */
export interface Frame {
  text: string;
  /** How many numbered events the turn had before it. */
  number: number;
  isNumbered: boolean;
  /** It tells how its run has ended. */
  isClosing: boolean;
}

/** What a reader has got. */
export interface Cursor {
  epochId: string;
  sequence: number;
}

interface Run {
  epochId: string;
  /** The place of its first frame. */
  start: number;
  /** For each of its numbered events, the place after it. */
  placesAfter: number[];
  /** The call whose answer started it. */
  answeredCallId?: string;
}

export function frameText<Name extends keyof ChatStreamPayloads>(
  event: Name,
  data: ChatStreamPayloads[Name],
): string {
  return `event: ${event}\ndata: ${typeof data === "string" ? data : JSON.stringify(data)}\n\n`;
}

/** The events of one turn, through all its runs. A reader is a place in it, so none holds a copy. */
export class EventLog {
  readonly frames: Frame[] = [];
  /** How many events have got a number. */
  numbered = 0;
  /** No run goes on. */
  isClosed = true;

  private readonly runs: Run[] = [];
  private readonly listeners = new Set<() => void>();

  /** The place where the newest run begins. */
  get runStart(): number {
    return this.run.start;
  }

  beginRun(answeredCallId?: string): void {
    const start = this.frames.length;
    this.runs.push({ epochId: randomUUID(), start, placesAfter: [], answeredCallId });
    this.isClosed = false;
  }

  add<Name extends keyof NumberedPayloads>(event: Name, data: NumberedPayloads[Name]): void {
    const { epochId, placesAfter } = this.run;
    const payload = { ...data, epochId, sequence: placesAfter.length } as ChatStreamPayloads[Name];
    this.push(frameText(event, payload), true);
    placesAfter.push(this.frames.length);
    this.numbered++;
  }

  addUnnumbered<Name extends keyof UnnumberedPayloads>(
    event: Name,
    data: ChatStreamPayloads[Name],
  ): void {
    this.push(frameText(event, data), false);
  }

  endRun(messageId: string, end: { requiredAction?: RequiredAction; error?: TurnFailure }): void {
    const { requiredAction, error } = end;
    this.isClosed = true;
    if (requiredAction) this.addUnnumbered("tool_action_required", { requiredAction });
    if (error) this.addUnnumbered("stream_error", error);
    this.add("done", { messageId, error });
  }

  /** The end of a run that another one followed would end the turn for its reader. */
  isOutdated(place: number): boolean {
    return place < this.runStart && this.frames[place]?.isClosing === true;
  }

  /** Null for a cursor of another turn. */
  placeAfter({ epochId, sequence }: Cursor): number | null {
    const run = this.runs.find((known) => known.epochId === epochId);
    if (!run) return null;
    return run.placesAfter[Math.min(sequence, run.placesAfter.length - 1)] ?? run.start;
  }

  /** Where the run begins that the answer to a call has started. */
  placeOfAnswer(toolCallId: string): number | null {
    return this.runs.find(({ answeredCallId }) => answeredCallId === toolCallId)?.start ?? null;
  }

  /** Calls back for each new frame, until the returned function is called. */
  onGrowth(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private get run(): Run {
    return this.runs.at(-1) as Run;
  }

  private push(text: string, isNumbered: boolean) {
    this.frames.push({ text, number: this.numbered, isNumbered, isClosing: this.isClosed });
    for (const listener of this.listeners) listener();
  }
}
