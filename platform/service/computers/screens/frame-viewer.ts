import type { FrameId } from "#shared/types/live-session.ts";

/** More would pile up in front of a slow viewer; with less it would wait for each answer. */
const maxUnderWay = 2;

export interface Frame {
  id: number;
  /** The message that brings it. */
  text: string;
}

/** Sends one viewer as many frames as that can show, and always the newest. */
export class FrameViewer {
  isVisible = false;
  private underWay: number[] = [];
  private lastId = 0;

  constructor(private readonly send: (text: string) => void) {}

  offer({ id, text }: Frame): void {
    if (!this.isVisible || this.underWay.length >= maxUnderWay || id <= this.lastId) return;
    this.lastId = id;
    this.underWay.push(id);
    this.send(text);
  }

  /** A frame that was replaced before it was drawn has no acknowledgement of its own. */
  acknowledge(frameId: FrameId): void {
    this.underWay = this.underWay.filter((id) => id > Number(frameId));
  }
}
