import type { MirrorMessage } from "../../../../sync/queries/mirrored-replies.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { Segment } from "../records/segments.ts";
import { type SavedCursor, StreamMirror } from "./stream-mirror.ts";

const mirrorWriteIntervalMs = 500;

/** The live reply at one moment. */
export interface MirrorState {
  message: Omit<MirrorMessage, "spaceId" | "userId">;
  segments: readonly Segment[];
  cursor: SavedCursor | null;
}

/** Copies what has changed in the live reply to the local database, twice a second at most. */
export class StreamMirrorWriter {
  private spaceId: string | null = null;
  private timer: ReturnType<typeof setTimeout> | null = null;
  private isDue = false;
  private isSaving = false;
  private readonly written = new WeakSet<Segment>();
  /** Segments that have left the live list before they were written. */
  private evicted: Segment[] = [];

  constructor(
    private readonly runtime: AppRuntime,
    private readonly read: () => MirrorState | null,
  ) {}

  /** Until it is known, nothing is copied. */
  setSpaceId(spaceId: string) {
    this.spaceId = spaceId;
  }

  /**
   * Writes at once, and again after each interval in which there was a call. Where the database takes
   * longer than that, replies do not pile up writes in front of everybody else's.
   */
  schedule() {
    this.isDue = true;
    if (this.timer !== null || this.isSaving || !this.write()) return;
    this.timer = setTimeout(() => {
      this.timer = null;
      if (this.isDue) this.schedule();
    }, mirrorWriteIntervalMs);
  }

  flush() {
    this.stopTimer();
    if (this.isDue) this.write();
  }

  /** The last write of a run, which also takes its cursor away. */
  finish() {
    this.isDue = true;
    this.flush();
  }

  reset() {
    this.stopTimer();
    this.spaceId = null;
    this.isDue = false;
    this.evicted = [];
  }

  /** Takes over segments that leave the live list; they go out with the next write. */
  persistSegments(segments: readonly Segment[]) {
    this.evicted.push(...segments.filter((segment) => !this.written.has(segment)));
  }

  markWritten(segments: readonly Segment[]) {
    for (const segment of segments) this.written.add(segment);
  }

  dropLocal(messageId: string) {
    new StreamMirror(this.runtime.db).dropMessage(messageId).catch(() => {});
  }

  /** A segment counts as written only after its transaction, so each cursor has all before it. */
  private write(): boolean {
    const { spaceId, runtime } = this;
    const state = spaceId && this.read();
    if (!state || state.segments.length === 0) return false;
    this.isDue = false;
    this.evicted = this.evicted.filter((segment) => !this.written.has(segment));
    const changed = [...this.evicted, ...state.segments.filter((live) => !this.written.has(live))];
    const message = { ...state.message, spaceId, userId: runtime.session.user?.id };
    const save = async () => {
      const mirror = new StreamMirror(runtime.db);
      if (await mirror.writeMirror(message, changed, state.cursor)) this.markWritten(changed);
    };
    this.isSaving = true;
    save()
      .catch(() => {})
      .finally(() => {
        this.isSaving = false;
        if (this.isDue) this.schedule();
      });
    return true;
  }

  private stopTimer() {
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = null;
  }
}
