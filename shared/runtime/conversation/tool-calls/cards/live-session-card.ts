import { action, observable, runInAction } from "mobx";
import { parseRecord, recordOf, textOf } from "../../../../json.ts";
import { trimmedText } from "../../../../tools/label-text.ts";
import { normalizeToolInput } from "../../../../tools/tool-input.ts";
import type { JsonRecord } from "../../../../types/chat.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { isRunningToolCall, type ToolCallSegment } from "../../thread/records/segments.ts";

export interface LiveSessionCard {
  computerId: string;
  sessionId?: string;
  protocol?: string;
  /** The session is still being created. */
  pending: boolean;
}

export function liveSessionCardFor(call: ToolCallSegment): LiveSessionCard | null {
  if (call.name !== "desktop" || call.status === "error" || call.status === "cancelled")
    return null;
  const input = normalizeToolInput(call.input);
  const computerId = trimmedText(input.computerId);
  if (input.action !== "live_session_create" || !computerId) return null;
  const row = recordOf(call.resultRow);
  const session = trimmedText(row.sessionId) ? row : firstJsonObject(textOf(call.result) ?? "");
  const sessionId = trimmedText(session?.sessionId) || undefined;
  if (!sessionId && !isRunningToolCall(call)) return null;
  const protocol = trimmedText(session?.protocol) || undefined;
  return { computerId, sessionId, protocol, pending: !sessionId };
}

/** The record that begins at the first brace of a text, which may have prose around it. */
export function firstJsonObject(text: string): JsonRecord | null {
  const start = text.indexOf("{");
  if (start < 0) return null;
  let depth = 0;
  let isInString = false;
  for (let at = start; at < text.length; at++) {
    const character = text[at];
    if (isInString && character === "\\") at++;
    else if (character === '"') isInString = !isInString;
    else if (isInString) continue;
    else if (character === "{") depth++;
    else if (character === "}" && --depth === 0) return parseRecord(text.slice(start, at + 1));
  }
  return null;
}

/** Opens and closes the live view of one card, and resumes a session. Views may pass its actions on as callbacks. */
export class LiveSessionCardController {
  readonly computerId: string;
  @observable accessor expanded = false;
  @observable accessor ended = false;
  @observable accessor resolving = false;
  @observable accessor url: string | null = null;
  /** What the controller has learnt itself, which holds over what the card says. */
  @observable private accessor resumedSessionId: string | undefined;
  @observable private accessor answeredProtocol: string | undefined;

  constructor(
    private readonly runtime: AppRuntime,
    /** Answers the card as it is now: it learns its session only when the call ends. */
    private readonly readCard: () => Omit<LiveSessionCard, "pending">,
  ) {
    this.computerId = readCard().computerId;
  }

  get sessionId(): string | undefined {
    return this.resumedSessionId ?? this.readCard().sessionId;
  }

  get protocol(): string | null {
    return this.answeredProtocol ?? this.readCard().protocol ?? null;
  }

  /** A session that cannot be looked up counts as ended. */
  readonly open = action(async (): Promise<void> => {
    const { computerId, sessionId } = this;
    if (!sessionId) return;
    this.resolving = true;
    const { liveSession } = this.runtime;
    const session = await liveSession.findSession(computerId, sessionId).catch(() => null);
    runInAction(() => {
      this.resolving = false;
      this.show(session?.url || null);
      if (session?.url && session.protocol) this.answeredProtocol = session.protocol;
    });
  });

  /** The session goes on, with all programs that the agent or a user has there. */
  readonly close = action(() => {
    this.expanded = false;
  });

  readonly resume = async (): Promise<void> => {
    const session = await this.runtime.liveSession.startSession(this.computerId);
    if (!session?.sessionId) return;
    await runInAction(() => {
      this.resumedSessionId = session.sessionId;
      if (session.protocol) this.answeredProtocol = session.protocol;
      this.ended = false;
      return this.open();
    });
  };

  readonly openInTab = (): void => {
    if (!this.sessionId || this.ended) return;
    void this.runtime.liveSession.openSession(this.computerId, this.sessionId);
  };

  readonly markEnded = (): void => this.show(null);

  @action private show(url: string | null) {
    this.url = url;
    this.expanded = url !== null;
    this.ended = url === null;
  }
}
