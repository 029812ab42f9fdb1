import { segmentKey } from "../records/merge-segments.ts";
import { isToolCall, type Segment, type TextSegment } from "../records/segments.ts";
import { type FrameScheduler, TextRevealer } from "./text-revealer.ts";

/** Paces the newest text of a reply, and the bodies of the files that it writes. */
export class StreamRevealers {
  private readonly text: TextRevealer;
  private textSegment: TextSegment | null = null;
  private readonly tools = new Map<string, TextRevealer>();
  /** What is sent again shows at once. */
  isReplaying = false;

  constructor(private readonly scheduleFrame: FrameScheduler) {
    this.text = new TextRevealer(scheduleFrame);
  }

  get textRevealCursor(): number {
    return this.text.revealedLength;
  }

  get isTextBehind(): boolean {
    return this.text.isBehind;
  }

  setReplaying(isReplaying: boolean) {
    this.isReplaying = isReplaying;
    this.flushText();
    this.flushTools();
  }

  pushText(segment: TextSegment) {
    const current = this.textSegment;
    if ((segment.order ?? Number.NaN) < (current?.order ?? Number.NaN)) return;
    if (current && segmentKey(segment) !== segmentKey(current)) this.text.reset();
    this.textSegment = segment;
    this.text.push(segment.content.length);
    if (this.isReplaying) this.text.flush();
  }

  snapTextToSegment(segment: Segment) {
    if (!isToolCall(segment) && segment.content) this.pushText(segment);
  }

  flushText() {
    this.text.flush();
  }

  resetText() {
    this.text.reset();
    this.textSegment = null;
  }

  pushToolContent(toolUseId: string, length: number) {
    const revealer =
      this.tools.get(toolUseId) ?? new TextRevealer(this.scheduleFrame, Number.POSITIVE_INFINITY);
    this.tools.set(toolUseId, revealer);
    revealer.push(length);
    if (this.isReplaying) revealer.flush();
  }

  /** The input is whole: from now on all of it shows. */
  flushTool(toolUseId: string) {
    this.tools.get(toolUseId)?.flush();
    this.tools.delete(toolUseId);
  }

  flushTools() {
    for (const revealer of this.tools.values()) revealer.flush();
  }

  clearTools() {
    this.flushTools();
    this.tools.clear();
  }

  revealToolContent(toolUseId: string, text: string): string {
    return this.tools.get(toolUseId)?.reveal(text) ?? text;
  }

  /** The segments with the last cut to what shows of it. A text that another row follows is whole. */
  revealedSegments(segments: readonly Segment[]): readonly Segment[] {
    const { textSegment: segment } = this;
    const whole = segments.at(-1);
    if (!segment || !this.text.isBehind || !whole || isToolCall(whole)) return segments;
    if (whole.type !== segment.type || whole.order !== segment.order) return segments;
    return segments.with(-1, { ...whole, content: this.text.reveal(whole.content) });
  }
}
