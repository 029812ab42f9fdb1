import { createParser } from "eventsource-parser";
import { parseRecord } from "../../../json.ts";
import type { ChatStreamEvent, TurnFailure } from "../../../types/chat.ts";
import { decodeStreamEvent, type GateInfo, Gates } from "../protocol/decode-event.ts";
import type { StreamCursor } from "../protocol/stream-cursor.ts";
import type { StreamHost } from "./stream-host.ts";

export interface EventListener {
  record(name: string, info?: object): void;
  /** The cursor has moved. */
  onProgress(): void;
  /** Events are missing before the one that came. */
  onGap(): void;
  onTurnFailure(failure: TurnFailure): void;
  onErrorText(text: string): void;
  onDone(): void;
}

/** Reads the events of one response, whether it answers a send, a watch or a resume. */
export class EventReader {
  private readonly parser = createParser({
    onEvent: ({ event, data }) => this.dispatch(event, data),
  });
  private readonly gates: Gates;
  private isStopped = false;
  private isReplaying = false;
  /**
   * A turn that is sent again holds the end of each of its runs: a question that was answered, a
   * failure that was continued. Such an end counts only if no other run follows it.
   */
  private heldEnding: (() => void)[] = [];

  constructor(
    private readonly host: StreamHost,
    cursor: StreamCursor,
    private readonly listener: EventListener,
  ) {
    this.gates = new Gates(cursor, {
      onApplied: (kind, info) => this.onApplied(kind, info),
      onSkipped: (kind, info) => this.onSkipped(kind, info),
    });
  }

  feed(text: string) {
    this.parser.feed(text);
  }

  /** The service has closed the line. Its last event may lack the empty line. */
  finish() {
    this.parser.feed("\n\n");
    this.releaseEnding();
  }

  stop() {
    this.isStopped = true;
  }

  private dispatch(name: string | undefined, rawData: string) {
    if (this.isStopped || !name) return;
    if (name === "error") return this.listener.onErrorText(unescapeLines(rawData));
    const data =
      parseRecord(rawData) ?? (name === "stream_error" && { text: unescapeLines(rawData) });
    if (data) this.handle({ event: name, data } as ChatStreamEvent);
  }

  private handle(wire: ChatStreamEvent) {
    const { host, listener } = this;
    const { event, data } = wire;
    switch (event) {
      case "connected":
        return listener.record("streaming-connected");
      case "model":
        if (data.modelId) host.applyResolvedModel(data.modelId);
        return;
      case "active_turn":
        if (!data.assistantMessageId) return;
        return host.noteActiveTurn(data.assistantMessageId, data.replyToMessageId ?? null);
      case "user_message":
        if (data.id) host.addResumeUserMessage(data);
        return;
      case "replay":
        if (typeof data.active !== "boolean") return;
        this.isReplaying = data.active;
        return host.applyThreadEvent({ type: "replay_state", active: data.active });
      case "tool_action_required":
        if (!data.requiredAction) return;
        return this.endRun(() => host.handleToolActionRequired(data.requiredAction));
      case "stream_error":
        return this.endRun(() => listener.onTurnFailure(data));
      case "done":
        if (!this.gates.passesSequence(event, data)) return;
        return this.endRun(() => {
          if (data.error?.text) listener.onTurnFailure(data.error);
          listener.onDone();
        });
      default: {
        const decoded = decodeStreamEvent(wire, this.gates);
        if (decoded) host.applyThreadEvent(decoded);
      }
    }
  }

  private endRun(step: () => void) {
    this.heldEnding.push(step);
    if (!this.isReplaying) this.releaseEnding();
  }

  private releaseEnding() {
    for (const step of this.heldEnding.splice(0)) if (!this.isStopped) step();
  }

  private onApplied(kind: string, info: GateInfo) {
    // Each run counts from 0.
    if (info.sequence === 0) this.heldEnding = [];
    this.listener.record("stream-applied", { kind, ...info });
    this.listener.onProgress();
  }

  private onSkipped(kind: string, info: GateInfo) {
    this.listener.record("stream-skipped-stale", { kind, ...info });
    if (info.gap) this.listener.onGap();
  }
}

function unescapeLines(text: string): string {
  return text.replaceAll("\\n", "\n").replaceAll("\\r", "\r");
}
