import type { TimerClock } from "../../contract.ts";
import type { Spaces } from "../../spaces/spaces.ts";
import type { Turn } from "../turns/turn.ts";
import { type Frame, frameText } from "./event-log.ts";
import { garbageFor } from "./line-faults.ts";

/** What of a turn a request is answered with. */
export interface Reading {
  turn: Turn;
  /** The place of the first frame. */
  from: number;
  /** The request has started what it reads, so nothing of it is sent again. */
  isFirst?: boolean;
  /** The reader may not have the message that the turn answers. */
  needsUserMessage?: boolean;
}

/** Clients give a line up after 45 s of silence. */
const commentEveryMs = 15_000;

/** A long replay leaves in several chunks, so that neither side is held up by one. */
const maxChunkLength = 64_000;

/** Carries the events of a turn to one reader, as fast as that one takes them. */
export class EventLine {
  /** The line shall drop, in place of ending. */
  isCut = false;

  private place: number;
  /** The frames before this place are sent again; null when that is over. */
  private replayEnd: number | null;
  /** An event that leaves after the next one. */
  private heldBack = "";
  private isCommentDue = false;
  private isClosed = false;
  private wake = () => {};
  private cancelComment = () => {};

  constructor(
    private readonly reading: Reading,
    private readonly clock: TimerClock,
    private readonly spaces: Pick<Spaces, "onLoss">,
  ) {
    const { turn, from, isFirst } = reading;
    this.place = from;
    this.replayEnd = !isFirst && from < turn.log.frames.length ? turn.log.frames.length : null;
  }

  async *chunks(): AsyncGenerator<string, void> {
    const { log, faults, message } = this.reading.turn;
    const stopListening = log.onGrowth(() => this.wake());
    const stopWatching = this.spaces.onLoss(message.spaceId, message.userId, () => this.close());
    this.scheduleComment();
    try {
      // Asked once more, it would have a number that the reader takes for a repeat.
      if (log.isClosed && this.place === log.frames.length) {
        return yield this.opening() + frameText("done", { messageId: this.reading.turn.reply.id });
      }
      yield this.opening();
      while (!this.isClosed) {
        const next = log.frames[this.place];
        if (next) {
          const silence = faults.take("silent", next.number);
          if (silence) await this.keepSilent(silence.ms);
          else if (faults.take("cut", next.number)) return this.cut();
          else yield this.nextChunk();
        } else if (log.isClosed) {
          return;
        } else if (this.isCommentDue) {
          this.isCommentDue = false;
          yield ": still here\n\n";
        } else {
          await this.woken();
        }
      }
    } finally {
      stopListening();
      stopWatching();
      this.cancelComment();
    }
  }

  /** The reader is gone. */
  close(): void {
    this.isClosed = true;
    this.wake();
  }

  private opening(): string {
    const { turn, needsUserMessage } = this.reading;
    const { id, text, files, modelId } = turn.message;
    return [
      frameText("connected", {}),
      frameText("model", { modelId }),
      frameText("active_turn", { assistantMessageId: turn.reply.id, replyToMessageId: id }),
      needsUserMessage ? frameText("user_message", { id, content: text, files }) : "",
      this.replayEnd === null ? "" : frameText("replay", { active: true }),
    ].join("");
  }

  /** The frames that are there, up to one before which the line shall fail. */
  private nextChunk(): string {
    const { log, faults } = this.reading.turn;
    let chunk = "";
    while (chunk.length < maxChunkLength) {
      const frame = log.frames[this.place];
      if (!frame || faults.has("silent", frame.number) || faults.has("cut", frame.number)) break;
      if (!log.isOutdated(this.place)) {
        // A reader stops at the end of the run, and would stay in the replay.
        if (frame.isClosing) chunk += this.endReplay();
        chunk += this.withFaults(frame);
        // It stops there also when the next run begins before it is asked again.
        if (frame.isClosing && frame.isNumbered) this.isClosed = true;
      }
      if (++this.place === this.replayEnd) chunk += this.endReplay();
    }
    return chunk;
  }

  private endReplay(): string {
    if (this.replayEnd === null) return "";
    this.replayEnd = null;
    return frameText("replay", { active: false });
  }

  private withFaults({ text, number, isNumbered, isClosing }: Frame): string {
    if (!isNumbered) return text;
    const { faults, reply } = this.reading.turn;
    const garbage = faults.take("garbage", number) ? garbageFor(reply.id) : "";
    if (faults.take("skip", number)) return garbage;
    if (!isClosing && faults.take("swap", number)) {
      this.heldBack += text;
      return garbage;
    }
    const sent = garbage + text.repeat(faults.take("repeat", number) ? 2 : 1) + this.heldBack;
    this.heldBack = "";
    return sent;
  }

  private cut() {
    this.isCut = true;
  }

  private async keepSilent(ms: number) {
    let isOver = false;
    const cancel = this.clock.after(ms, () => {
      isOver = true;
      this.wake();
    });
    while (!isOver && !this.isClosed) await this.woken();
    cancel();
  }

  private scheduleComment() {
    this.cancelComment = this.clock.after(commentEveryMs, () => {
      this.isCommentDue = true;
      this.scheduleComment();
      this.wake();
    });
  }

  private woken(): Promise<void> {
    return new Promise((resolve) => {
      this.wake = resolve;
    });
  }
}
