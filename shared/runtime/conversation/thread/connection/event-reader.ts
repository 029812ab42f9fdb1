/*
 * Turns the text of one response into calls on the host and the listener. The parser cuts the text
 * into events; some kinds go straight to the host or listener, and the rest pass the gates, which
 * hold them against the cursor shared with the session, before the host gets them decoded. Each
 * response needs its own reader, fed in order, then finished when the service closes the line, or
 * stopped when the session drops it.
 */
import { createParser } from "eventsource-parser";
import { parseRecord } from "../../../../json.ts";
import type { ChatStreamEvent, TurnFailure } from "../../../../types/chat.ts";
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
  /**
   * Gets the bare text of an "error" event; the listener decides whether it means a failed turn.
   */
  onErrorText(text: string): void;
  onDone(): void;
}

/** Reads the events of one response, whether it answers a send, a watch or a resume. */
export class EventReader {
  /**
   * Text of an unfinished event stays in the parser between feeds, so a response may be cut
   * anywhere.
   */
  private readonly parser = createParser({
    onEvent: ({ event, data }) => this.dispatch(event, data),
  });
  private readonly gates: Gates;
  private isStopped = false;
  /** The debug timeline is short: of the events that come together it gets the last. */
  private lastApplied: [kind: string, info: GateInfo] | null = null;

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
    // Taken and cleared before the next feed: if one feed applies three events, the timeline gets
    // one entry, for the third.
    const { lastApplied } = this;
    this.lastApplied = null;
    if (lastApplied)
      this.listener.record("stream-applied", { kind: lastApplied[0], ...lastApplied[1] });
  }

  /** The service has closed the line. Its last event may lack the empty line. */
  finish() {
    this.feed("\n\n");
  }

  stop() {
    this.isStopped = true;
  }

  private dispatch(name: string | undefined, rawData: string) {
    // Checked for each event, because one feed can hold several: when an event makes the session
    // drop the line, the rest of that feed must not reach the host.
    if (this.isStopped || !name) return;
    if (name === "error") return this.listener.onErrorText(unescapeLines(rawData));
    // A stream_error may come as plain text and is then wrapped as { text }. Other events whose
    // data can't be parsed are dropped.
    const data =
      parseRecord(rawData) ?? (name === "stream_error" && { text: unescapeLines(rawData) });
    if (data) this.handle({ event: name, data } as ChatStreamEvent);
  }

  /**
   * The cast in dispatch checks nothing, so the cases look at the fields they need before they use
   * them.
   */
  private handle(wire: ChatStreamEvent) {
    const { host, listener } = this;
    const { event, data } = wire;
    switch (event) {
      case "connected":
        // The line before may have broken in the middle of a replay.
        host.applyThreadEvent({ type: "replay_state", active: false });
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
        return host.applyThreadEvent({ type: "replay_state", active: data.active });
      case "tool_action_required":
        if (data.requiredAction) host.handleToolActionRequired(data.requiredAction);
        return;
      case "stream_error":
        return listener.onTurnFailure(data);
      case "done":
        // A "done" that the gates turn away ends nothing. The failure is told before the end,
        // because the session looks at it to choose between "errored" and "completed".
        if (!this.gates.passesSequence(event, data)) return;
        if (data.error?.text) listener.onTurnFailure(data.error);
        return listener.onDone();
      default: {
        const decoded = decodeStreamEvent(wire, this.gates);
        if (decoded) host.applyThreadEvent(decoded);
      }
    }
  }

  private onApplied(kind: string, info: GateInfo) {
    // lastApplied is still null at the first applied event of a feed, so progress is told once per
    // feed.
    if (!this.lastApplied) this.listener.onProgress();
    this.lastApplied = [kind, info];
  }

  private onSkipped(kind: string, info: GateInfo) {
    this.listener.record("stream-skipped-stale", { kind, ...info });
    if (info.gap) this.listener.onGap();
  }
}

/**
 * A data line of an event stream can't contain a line break, so the text carries it as a backslash
 * and a letter.
 */
function unescapeLines(text: string): string {
  return text.replaceAll("\\n", "\n").replaceAll("\\r", "\r");
}
